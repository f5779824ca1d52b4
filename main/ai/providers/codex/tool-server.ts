import { runCommand } from '../process.ts';
import type { ToolPrograms } from '../programs.ts';

/** Has Codex forget the access with which it signs in to a tool server of the app. */
export const createForgetToolServer =
  (programs: ToolPrograms) =>
  async (name: string, endpoint: string): Promise<void> => {
    const place = `mcp_servers.${name}.url=${JSON.stringify(endpoint)}`;
    const launch = await programs.launch(await programs.findInstalled('codex'), [
      '-c',
      place,
      'mcp',
      'logout',
      name,
    ]);
    const { code } = await runCommand(launch, { milliseconds: 20_000, bytes: 16_384 });
    if (code !== 0) throw new Error('Codex could not sign out.');
  };
