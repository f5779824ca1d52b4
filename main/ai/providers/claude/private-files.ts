import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runFolder } from '../../../base/files/index.ts';

/**
 * What Claude Code reads when it starts: its instructions and the way to its tool servers. Every account of
 * the computer can read a command line, and Windows cuts a long one, so both stand in private files.
 */
export async function createPrivateFiles(instructions: string, toolServers?: unknown) {
  const folder = await runFolder(tmpdir(), 'trellane-claude-context');
  const remove = () => void rm(folder, { recursive: true, force: true }).catch(() => {});
  const write = async (name: string, text: string) => {
    const file = join(folder, name);
    await writeFile(file, text, { flag: 'wx', mode: 0o600 });
    return file;
  };
  try {
    const instructionsFile = await write('instructions.md', instructions);
    const serversFile =
      toolServers === undefined
        ? undefined
        : await write('tool-servers.json', JSON.stringify(toolServers));
    return {
      arguments: {
        instructions: ['--append-system-prompt-file', instructionsFile],
        toolServers: serversFile ? ['--mcp-config', serversFile] : [],
      },
      remove,
    };
  } catch (error) {
    remove();
    throw error;
  }
}
export type PrivateFiles = Awaited<ReturnType<typeof createPrivateFiles>>;
