import { isObject } from '../../../shared/parsed.ts';
import { claudeRequests } from './claude/index.ts';
import { codexRequests } from './codex/index.ts';
import {
  createOpenRequests,
  type InteractionOptions,
  type PermissionQuestion,
  type PermissionSettings,
  permission,
  UnsupportedProviderRequest,
} from './questions/index.ts';

const requests = new Map(Object.entries({ ...claudeRequests, ...codexRequests }));

/**
 * What the AI tools ask of the person while they work. An answer that does not fit is a refusal; it is
 * never passed on.
 */
export function createProviderQuestions(settings: PermissionSettings) {
  const { ask, ...open } = createOpenRequests();

  async function providerInteraction(
    method: string,
    sent: unknown,
    options: InteractionOptions,
  ): Promise<unknown> {
    options.signal.throwIfAborted();
    const answer = requests.get(method);
    if (!answer) throw new UnsupportedProviderRequest(method);
    return answer({ ask, settings, params: isObject(sent) ? sent : {}, options });
  }

  return {
    providerInteraction,
    /** What the app's own tools ask before they do something for an AI. */
    permission: (question: PermissionQuestion, options: InteractionOptions) =>
      permission(ask, question, options),
    ...open,
  };
}
