import { workplaceNames } from '../../../website-access/relay/index.ts';
import { inheritedByShells } from './configuration.ts';
import type { CodexConnections } from './open.ts';
import { personalConfig } from './thread.ts';

/** What a Codex that a person starts in a terminal needs to be told, so that its shells reach the website there. */
export const createTerminalArguments =
  ({ openCodex }: CodexConnections) =>
  async (cwd: string, signal: AbortSignal): Promise<string[]> => {
    const connection = await openCodex({ cwd, signal });
    try {
      const settings = inheritedByShells(workplaceNames, await personalConfig(connection, cwd));
      return Object.entries(settings).flatMap(([key, value]) => [
        '-c',
        `${key}=${JSON.stringify(value)}`,
      ]);
    } finally {
      connection.close();
    }
  };
