import { execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { promisify } from 'node:util';

const run = promisify(execFile);
const MOST_OUTPUT = 256 * 1024 * 1024;

/** The settings of this computer's accounts change nothing for the service's repositories. */
export const GIT_ENVIRONMENT = {
  PATH: process.env.PATH,
  GIT_CONFIG_NOSYSTEM: '1',
  GIT_CONFIG_GLOBAL: '/dev/null',
};

/** What Git's own program answers about a repository; fails with what it says. */
export const git = (folder: string, ...args: string[]) => gitAtMost(MOST_OUTPUT, folder, ...args);

/** The same, unless that has more bytes: then the failure holds as much in `stdout`. */
export const gitAtMost = async (most: number, folder: string, ...args: string[]) =>
  (await run('git', ['--git-dir', folder, ...args], { env: GIT_ENVIRONMENT, maxBuffer: most }))
    .stdout;

/** The same for a command that reads its order. */
export async function gitWith(
  folder: string,
  order: string | Buffer,
  ...args: string[]
): Promise<Buffer> {
  const child = spawn('git', ['--git-dir', folder, ...args], {
    stdio: ['pipe', 'pipe', 'pipe'],
    env: GIT_ENVIRONMENT,
  });
  child.stdin.on('error', () => {});
  child.stdin.end(order);
  const [output, problem, [code]] = await Promise.all([
    buffer(child.stdout),
    buffer(child.stderr),
    once(child, 'close'),
  ]);
  if (code) throw new Error(`Git ended with ${code}: ${problem.toString().trim()}`);
  return output;
}

/** Makes an empty repository there. Called again: does nothing. */
export async function prepareFolder(folder: string): Promise<void> {
  const settings = ['--bare', '--quiet', '--template=', '--initial-branch=main'];
  await run('git', ['init', ...settings, folder], { env: GIT_ENVIRONMENT });
}

const COMMIT = /^([0-9a-f]{2})([0-9a-f]{38})$/;

export async function hasCommit(folder: string, commit: string): Promise<boolean> {
  // Git keeps what is new in a file of its own, and packs it later: there it is seen without a program.
  const [, first, rest] = COMMIT.exec(commit) ?? [];
  if (first && rest && existsSync(join(folder, 'objects', first, rest))) return true;
  return git(folder, 'cat-file', '-e', `${commit}^{commit}`).then(
    () => true,
    () => false,
  );
}
