import { spawn } from 'node:child_process';
import { once } from 'node:events';
import program from './keeper.cjs?raw';

export interface KeptProgram {
  /** Resolves with its exit code; with nothing when it did not start or was killed. */
  ended: Promise<number | null>;
  running(): boolean;
}

export interface Keeper {
  /** A private folder with a short path, which goes with the keeper. */
  folder: string;
  /** Starts a program in the folder or one of its own below, with nothing but this environment and without any streams. */
  start(command: readonly string[], environment: NodeJS.ProcessEnv, work?: string): KeptProgram;
  /** Ends every program, removes the folder, and resolves when nothing is left. */
  end(): Promise<void>;
}

type Message = { folder: string } | { id: number; exitCode: number | null };

/** Keeps programs that must not outlive the app, not even when it is killed. */
export async function startKeeper(folderPrefix: string): Promise<Keeper> {
  const process_ = spawn(process.execPath, ['-e', program, folderPrefix], {
    env: { PATH: '/usr/bin:/bin', ELECTRON_RUN_AS_NODE: '1' },
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    // What ends the app's whole process group must leave the one that tidies up.
    detached: true,
  });
  const programs = new Map<number, (exitCode: number | null) => void>();
  const gone = once(process_, 'exit').then(
    () => {},
    () => {},
  );
  void gone.then(() => {
    for (const ended of programs.values()) ended(null);
  });
  const folder = await new Promise<string>((resolve, reject) => {
    process_.on('message', (message: Message) => {
      if ('folder' in message) return resolve(message.folder);
      programs.get(message.id)?.(message.exitCode);
      programs.delete(message.id);
    });
    void gone.then(() => reject(new Error('The programs of this check could not be started.')));
  });
  let next = 0;
  return {
    folder,
    start(command, environment, work = folder) {
      const id = next++;
      let isRunning = true;
      const ended = new Promise<number | null>((resolve) => {
        programs.set(id, (exitCode) => {
          isRunning = false;
          resolve(exitCode);
        });
      });
      if (process_.connected) process_.send({ id, command, environment, work });
      else programs.get(id)?.(null);
      return { ended, running: () => isRunning };
    },
    async end() {
      if (process_.connected) process_.disconnect();
      await gone;
    },
  };
}
