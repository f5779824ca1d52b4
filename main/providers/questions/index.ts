import { isObject, type JsonObject } from '../../../shared/parsed.ts';
import { claudeQuestions, claudeToolPermission, type PermissionSettings } from './claude.ts';
import { codexApproval, codexEarlierApproval, codexPermissions, codexQuestions } from './codex.ts';
import { elicit } from './elicitation.ts';
import { createOpenRequests, type InteractionOptions } from './requests.ts';

export type { PermissionSettings } from './claude.ts';
export type { InteractionOptions } from './requests.ts';

/** A request that the app does not know; the AI tool is told so. */
export class UnsupportedProviderRequest extends Error {
  readonly method: string;

  constructor(method: string) {
    super(`Trellane cannot answer the provider request "${method}" yet.`);
    this.method = method;
  }
}

/**
 * What the AI tools ask of the person while they work. An answer that does not fit is a refusal; it is
 * never passed on.
 */
export function createProviderQuestions(settings: PermissionSettings) {
  const { ask, ...requests } = createOpenRequests();

  /** Answers a tool's request in the form that the tool expects. */
  async function providerInteraction(
    method: string,
    request: unknown,
    options: InteractionOptions,
  ): Promise<unknown> {
    options.signal.throwIfAborted();
    const params = isObject(request) ? request : {};
    switch (method) {
      case 'claude/can_use_tool':
        return params.tool_name === 'AskUserQuestion'
          ? claudeQuestions(ask, params, options)
          : claudeToolPermission(ask, settings, params, options);
      case 'claude/elicitation':
      case 'mcpServer/elicitation/request':
        return elicit(ask, unwrapped(params), options);
      case 'item/tool/requestUserInput':
        return codexQuestions(ask, params, options);
      case 'item/permissions/requestApproval':
        return codexPermissions(ask, params, options);
      case 'item/commandExecution/requestApproval':
        return codexApproval(ask, 'command', params, options);
      case 'item/fileChange/requestApproval':
        return codexApproval(ask, 'files', params, options);
      case 'execCommandApproval':
        return codexEarlierApproval(ask, 'command', params, options);
      case 'applyPatchApproval':
        return codexEarlierApproval(ask, 'files', params, options);
      case 'currentTime/read':
        return { currentTimeAt: Math.floor(Date.now() / 1_000) };
      default:
        throw new UnsupportedProviderRequest(method);
    }
  }

  return { providerInteraction, ...requests };
}

const unwrapped = (params: JsonObject): JsonObject =>
  isObject(params.request) ? { ...params, ...params.request } : params;
