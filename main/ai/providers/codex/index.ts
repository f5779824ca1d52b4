import type { ProviderParts } from '../parts.ts';
import type { ProviderAdapter } from '../turn.ts';
import { createCodexConnections } from './open.ts';
import { signInCodex } from './sign-in.ts';
import { startCodex } from './start.ts';
import { codexStatus } from './status.ts';
import { createTerminalArguments } from './terminal.ts';
import { createForgetToolServer } from './tool-server.ts';

export { isolatedCodexConfig } from './configuration.ts';
export type { CodexConnection } from './connection.ts';
export { codexRequests } from './questions.ts';

export function createCodex(parts: ProviderParts) {
  const { programs, workingRoot, openBrowser } = parts;
  const connections = createCodexConnections(programs);
  const adapter: ProviderAdapter = {
    startTurn: (options) => startCodex({ ...parts, connections }, options),
    status: (signal) => codexStatus(connections, workingRoot(), signal),
    async signIn(signal) {
      const connection = await connections.openCodex({ cwd: workingRoot(), signal });
      await signInCodex(connection, openBrowser, signal).finally(() => connection.close());
    },
    async signOut() {
      const connection = await connections.openCodex({ cwd: workingRoot() });
      await connection.request('account/logout', {}).finally(() => connection.close());
    },
  };
  return {
    ...adapter,
    openCodex: connections.openCodex,
    terminalArguments: createTerminalArguments(connections),
    forgetToolServer: createForgetToolServer(programs),
  };
}
