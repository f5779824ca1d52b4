import { type ChildProcess, execFile, spawn } from 'node:child_process';
import { once } from 'node:events';
import { buffer } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { Refusal } from '../http/refusal.ts';
import { GIT_ENVIRONMENT } from './repositories.ts';

const run = promisify(execFile);
const MOST_OUTPUT = 256 * 1024 * 1024;

/** What Git's own program answers about a repository; fails with what it says. */
export const git = async (folder: string, ...args: string[]): Promise<string> =>
  (
    await run('git', ['--git-dir', folder, ...args], {
      env: GIT_ENVIRONMENT,
      maxBuffer: MOST_OUTPUT,
    })
  ).stdout;

/** The newest commit of a branch; nothing while there is none. */
export const headOf = (folder: string, branch: string): Promise<string | undefined> =>
  git(folder, 'rev-parse', '--verify', '--quiet', `refs/heads/${branch}^{commit}`).then(
    (commit) => commit.trim(),
    () => undefined,
  );

export interface StoredFile {
  path: string;
  sha: string;
  size: number;
  mode: string;
}

/** Every ordinary file of a commit. */
export const filesAt = async (folder: string, commit: string): Promise<StoredFile[]> =>
  (await entriesAt(folder, commit)).filter(isOrdinary);

export const isOrdinary = ({ mode }: StoredFile) => mode.startsWith('100');

/** All that a commit holds, also links and other repositories; or what it holds below a path. */
export async function entriesAt(
  folder: string,
  commit: string,
  below?: string,
): Promise<StoredFile[]> {
  const place = below ? ['--', `${below}/`] : [];
  const listed = await git(folder, 'ls-tree', '-r', '-z', '-l', '--full-tree', commit, ...place);
  return [...listed.matchAll(/(\d{6}) \w+ (\S+) +(\d+|-)\t([^\0]*)\0/g)].map(
    ([, mode = '', sha = '', size, path = '']) => ({ path, sha, size: Number(size) || 0, mode }),
  );
}

/** The content of each object, in the order of asking. */
export async function contentsOf(folder: string, objects: readonly string[]): Promise<Buffer[]> {
  if (!objects.length) return [];
  const child = spawn('git', ['--git-dir', folder, 'cat-file', '--batch'], {
    stdio: ['pipe', 'pipe', 'ignore'],
    env: GIT_ENVIRONMENT,
  });
  child.stdin.on('error', () => {});
  child.stdin.end(`${objects.join('\n')}\n`);
  const output = await buffer(child.stdout);
  const contents = [];
  for (let at = 0; at < output.length; ) {
    const end = output.indexOf('\n', at);
    const bytes = Number(output.toString('latin1', at, end).split(' ')[2]);
    if (!Number.isInteger(bytes)) throw new Error('Git has lost an object.');
    contents.push(output.subarray(end + 1, end + 1 + bytes));
    at = end + bytes + 2;
  }
  return contents;
}

export interface Change {
  branch: string;
  /** The commit that it stands on; nothing for the first one. */
  parent: string | undefined;
  message: string;
  author: { name: string; email: string };
  files: readonly { path: string; content: string | Buffer; executable?: boolean }[];
  removed?: readonly string[];
}

/** Commits changed and new files on top of a commit, and answers the new one. Refused when the branch has moved on. */
export async function commitFiles(folder: string, change: Change): Promise<string> {
  const { branch, parent, message, author, files, removed = [] } = change;
  const modes = new Map(
    parent ? (await filesAt(folder, parent)).map(({ path, mode }) => [path, mode]) : [],
  );
  const seconds = Math.floor(Date.now() / 1000);
  const who = `${plain(author.name)} <${plain(author.email)}> ${seconds} +0000`;
  const parts: (string | Buffer)[] = [
    `feature done\ncommit refs/heads/${branch}\ncommitter ${who}\n`,
    ...data(message),
    ...(parent ? [`from ${parent}\n`] : []),
  ];
  for (const path of removed) parts.push(`D ${JSON.stringify(path)}\n`);
  for (const { path, content, executable } of files) {
    const mode = executable ? '100755' : (modes.get(path) ?? '100644');
    parts.push(`M ${mode} inline ${JSON.stringify(path)}\n`, ...data(content));
  }
  const child = spawn('git', ['--git-dir', folder, 'fast-import', '--quiet'], {
    stdio: ['pipe', 'ignore', 'ignore'],
    env: GIT_ENVIRONMENT,
  });
  child.stdin.on('error', () => {});
  child.stdin.end(
    Buffer.concat(
      [...parts, 'done\n'].map((part) => (typeof part === 'string' ? Buffer.from(part) : part)),
    ),
  );
  const done = await ended(child);
  const head = await headOf(folder, branch);
  if (!done || !head || head === parent)
    throw new Refusal(409, 'This repository has newer changes. Try again with its newest version.');
  return head;
}

const ended = async (child: ChildProcess) => (await once(child, 'exit'))[0] === 0;
const plain = (text: string) => text.replace(/[<>\n\r\0]/g, ' ').trim() || 'Trellane';
const data = (content: string | Buffer) => [`data ${Buffer.byteLength(content)}\n`, content, '\n'];
