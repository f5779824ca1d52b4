import { isObject, type JsonObject } from '../../../../shared/parsed.ts';

const ALLOWED = ['userMessage', 'agentMessage', 'reasoning', 'contextCompaction'];
const ALLOWED_WITH_TOOLS = ['dynamicToolCall', 'codeMode', 'codeModeExecution', 'toolSearch'];
const DISCOVERIES: unknown[] = ['list_mcp_resources', 'list_mcp_resource_templates'];

/** What Codex does that a restricted run has no business doing, by its name; nothing when all is well. */
export function unsupportedItem(item: unknown, withTools: boolean): string | undefined {
  const { type }: JsonObject = isObject(item) ? item : {};
  const kind = typeof type === 'string' ? type : '';
  if (ALLOWED.includes(kind)) return undefined;
  if (withTools && (ALLOWED_WITH_TOOLS.includes(kind) || emptyCodexMcpDiscovery(item)))
    return undefined;
  return /^[A-Za-z]{1,64}$/.test(kind) ? kind : 'unknown';
}

/** Codex looks through its tool servers by itself; it may where these were found to offer nothing. */
function emptyCodexMcpDiscovery(item: unknown): boolean {
  if (!isObject(item) || !isObject(item.arguments)) return false;
  const { type, server, tool, pluginId, appContext } = item;
  return (
    type === 'mcpToolCall' &&
    server === 'codex' &&
    DISCOVERIES.includes(tool) &&
    Object.entries(item.arguments).every(
      ([key, value]) => ['server', 'cursor'].includes(key) && isAbsent(value),
    ) &&
    isAbsent(pluginId) &&
    isAbsent(appContext)
  );
}

const isAbsent = (value: unknown) => value === undefined || value === null;
