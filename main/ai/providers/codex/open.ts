import { mkdir } from 'node:fs/promises';
import type { ToolPrograms } from '../programs.ts';
import { readProviderVersion } from '../versions.ts';
import { type CodexAbilities, codexArguments } from './configuration.ts';
import { CodexConnection } from './connection.ts';

interface CodexLaunch extends Partial<CodexAbilities> {
  /** Made when it is missing. */
  cwd: string;
  signal?: AbortSignal;
  /** Hides the person's own instruction files from Codex. */
  withoutPersonalSetup?: boolean;
}

export type CodexConnections = ReturnType<typeof createCodexConnections>;

export function createCodexConnections(programs: ToolPrograms) {
  const findCodex = () => programs.findInstalled('codex');
  const codexVersion = (executable: string, signal?: AbortSignal) =>
    readProviderVersion('codex', executable, programs, signal);

  /** Starts a program whose version is known to be new enough. */
  async function connect(
    executable: string,
    { cwd, project = false, native = true, signal, withoutPersonalSetup = false }: CodexLaunch,
  ): Promise<CodexConnection> {
    signal?.throwIfAborted();
    await mkdir(cwd, { recursive: true, mode: 0o700 });
    const hides = !native || withoutPersonalSetup;
    const policy = hides ? await programs.instructionHidingPolicy() : undefined;
    const args = codexArguments({ project, native });
    const launch = await programs.launch(executable, args, { cwd, native, policy });
    signal?.throwIfAborted();
    const connection = new CodexConnection(launch);
    const close = () => connection.close();
    signal?.addEventListener('abort', close, { once: true });
    try {
      await connection.initialize();
      signal?.throwIfAborted();
      return connection;
    } catch (error) {
      close();
      signal?.throwIfAborted();
      throw error;
    } finally {
      signal?.removeEventListener('abort', close);
    }
  }

  return {
    findCodex,
    codexVersion,
    connect,
    /** Finds Codex, checks its version, and answers with a connection that is ready for requests. */
    async openCodex(launch: CodexLaunch): Promise<CodexConnection> {
      const executable = await findCodex();
      await codexVersion(executable, launch.signal);
      return connect(executable, launch);
    },
  };
}
