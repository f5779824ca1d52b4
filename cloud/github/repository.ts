import { randomUUID } from 'node:crypto';
import { Refusal } from '../http/refusal.ts';
import { git, gitWith } from './git.ts';

export interface StoredFile {
  path: string;
  sha: string;
  size: number;
  mode: string;
}

export interface Change {
  branch: string;
  /** The commit that it stands on; nothing for the first one. */
  parent: string | undefined;
  message: string;
  /** In whose name it is saved. */
  author: { id: string; name: string; email: string };
  /** Now, unless it is told. */
  at?: Date;
  files: readonly { path: string; content: string | Buffer; executable?: boolean }[];
  removed?: readonly string[];
}

/** What a repository holds, wherever it lies. */
export interface Repository {
  /** The newest commit of a branch; nothing while there is none. */
  headOf(branch: string): Promise<string | undefined>;
  /**
   * All that a commit holds, also links and other repositories; or what it holds below a path. Nothing of one that is
   * gone.
   */
  entriesAt(commit: string, below?: string): Promise<StoredFile[]>;
  /** Every ordinary file of a commit. */
  filesAt(commit: string): Promise<StoredFile[]>;
  /** The content of each of a commit's files, in the order of asking. */
  contentsOf(files: readonly StoredFile[]): Promise<Buffer[]>;
  /** File names and lines that hold the text, in any letter case. */
  search(branch: string, query: string): Promise<Found>;
  /**
   * Commits changed and new files on top of a commit, and answers the new one. Refused when the branch has moved on.
   * Called again: answers the one that is there.
   */
  commit(change: Change): Promise<string>;
}

interface Found {
  paths: string[];
  matches: { path: string; excerpt: string }[];
  incomplete: boolean;
}

/** Where the folder's branches come from, unless they are only here. */
export interface Origin {
  /** Makes the folder, and brings the branch up to date. */
  bring(branch: string): Promise<void>;
  /** Has a commit there that is no branch's newest any more. Answers false where nobody has it, as after a forced push. */
  bringCommit(commit: string): Promise<boolean>;
  /** By whom a commit is made there. */
  nameOf(author: Change['author']): Promise<Pick<Change['author'], 'name' | 'email'>>;
  /** Moves the branch there. Fails with a refusal when it may not. */
  send(change: Change, commit: string): Promise<void>;
}

const MOST_MATCHES = 100;
const NOTHING = '0'.repeat(40);

export const isOrdinary = ({ mode }: StoredFile) => mode.startsWith('100');

/** Works on a folder of Git's. */
export function repositoryIn(folder: string, origin?: Origin): Repository {
  const localHead = (branch: string): Promise<string | undefined> =>
    git(folder, 'rev-parse', '--verify', '--quiet', `refs/heads/${branch}^{commit}`).then(
      (commit) => commit.trim(),
      () => undefined,
    );

  /** What a commit says, but for when and by whom. */
  const workOf = async (commit: string) =>
    (await git(folder, 'cat-file', 'commit', commit)).replace(/^(author|committer) .*\n/gm, '');

  async function headOf(branch: string) {
    await origin?.bring(branch);
    return localHead(branch);
  }

  async function entriesAt(commit: string, below?: string): Promise<StoredFile[]> {
    if (origin && !(await origin.bringCommit(commit))) return [];
    const place = below ? ['--', `${below}/`] : [];
    const listed = await git(folder, 'ls-tree', '-r', '-z', '-l', '--full-tree', commit, ...place);
    return [...listed.matchAll(/(\d{6}) \w+ (\S+) +(\d+|-)\t([^\0]*)\0/g)].map(
      ([, mode = '', sha = '', size, path = '']) => ({ path, sha, size: Number(size) || 0, mode }),
    );
  }

  const filesAt = async (commit: string) => (await entriesAt(commit)).filter(isOrdinary);

  return {
    headOf,
    entriesAt,
    filesAt,

    async contentsOf(files) {
      if (!files.length) return [];
      const order = files.map(({ sha }) => `${sha}\n`).join('');
      const output = await gitWith(folder, order, 'cat-file', '--batch');
      const contents = [];
      for (let at = 0; at < output.length; ) {
        const end = output.indexOf('\n', at);
        const bytes = Number(output.toString('latin1', at, end).split(' ')[2]);
        if (!Number.isInteger(bytes)) throw new Error('Git has lost an object.');
        contents.push(output.subarray(end + 1, end + 1 + bytes));
        at = end + bytes + 2;
      }
      return contents;
    },

    async search(branch, query) {
      const head = await headOf(branch);
      if (!head) return { paths: [], matches: [], incomplete: false };
      const listed = await git(folder, 'ls-tree', '-r', '-z', '--name-only', head);
      const wanted = query.toLowerCase();
      const paths = listed.split('\0').filter((path) => path.toLowerCase().includes(wanted));
      const order = ['grep', '-I', '-i', '-F', '-n', '-z', '-e', query, head, '--'];
      // It ends with 1 when nothing was found.
      const found = await git(folder, ...order).catch(() => '');
      const lines = [...found.matchAll(/^[0-9a-f]{40}:([^\0]*)\0\d+\0(.*)$/gm)];
      return {
        paths,
        matches: lines
          .slice(0, MOST_MATCHES)
          .map(([, path = '', line = '']) => ({ path, excerpt: line.trim().slice(0, 300) })),
        incomplete: lines.length > MOST_MATCHES,
      };
    },

    async commit(change) {
      const { branch, parent, author } = change;
      const modes = new Map(
        parent ? (await filesAt(parent)).map(({ path, mode }) => [path, mode]) : [],
      );
      const name = (await origin?.nameOf(author)) ?? author;
      // Prepared aside: the branch moves when all is there, and stays where it is if anything fails.
      const aside = `refs/prepared/${randomUUID()}`;
      const commit = await gitWith(folder, importOf(change, { aside, name, modes }), 'fast-import')
        .then(() => git(folder, 'rev-parse', '--verify', aside))
        .catch(() => {
          throw movedOn();
        });
      try {
        await origin?.send(change, commit.trim());
        const move = ['update-ref', `refs/heads/${branch}`, commit.trim(), parent ?? NOTHING];
        await git(folder, ...move).catch(() => {
          // What has come from there meanwhile holds this commit, too.
          if (!origin) throw movedOn();
        });
      } catch (error) {
        // Whoever has not heard that it was saved says it again.
        const there = isMovedOn(error) && (await headOf(branch));
        if (there && (await workOf(there)) === (await workOf(commit.trim()))) return there;
        throw error;
      } finally {
        await git(folder, 'update-ref', '-d', aside);
      }
      return commit.trim();
    },
  };
}

const MOVED_ON = 'This repository has newer changes. Try again with its newest version.';
export const movedOn = () => new Refusal(409, MOVED_ON);
const isMovedOn = (error: unknown) => error instanceof Refusal && error.message === MOVED_ON;

interface Aside {
  aside: string;
  name: { name: string; email: string };
  /** Of the files that are there already. */
  modes: ReadonlyMap<string, string>;
}

/** A change in the words of Git's own import. */
function importOf(change: Change, { aside, name, modes }: Aside): Buffer {
  const { parent, message, at = new Date(), files, removed = [] } = change;
  const seconds = Math.floor(at.getTime() / 1000);
  const who = `${plain(name.name)} <${plain(name.email)}> ${seconds} +0000`;
  const parts: (string | Buffer)[] = [
    `feature done\ncommit ${aside}\ncommitter ${who}\n`,
    ...data(message),
    ...(parent ? [`from ${parent}\n`] : []),
  ];
  for (const path of removed) parts.push(`D ${JSON.stringify(path)}\n`);
  for (const { path, content, executable } of files) {
    const mode = executable ? '100755' : (modes.get(path) ?? '100644');
    parts.push(`M ${mode} inline ${JSON.stringify(path)}\n`, ...data(content));
  }
  return Buffer.concat(
    [...parts, 'done\n'].map((part) => (typeof part === 'string' ? Buffer.from(part) : part)),
  );
}

const plain = (text: string) => text.replace(/[<>\n\r\0]/g, ' ').trim() || 'Trellane';
const data = (content: string | Buffer) => [`data ${Buffer.byteLength(content)}\n`, content, '\n'];
