import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { RepositoryFile } from '../../shared/cloud/index.ts';
import {
  type ObjectType,
  objectIdOf,
  placeFile,
  readObject,
  storedForm,
  writeObject,
} from '../../shared/git/index.ts';

interface Commit {
  tree: string;
  parent: string | null;
  message: string;
  actorId: string;
  createdAt: Date;
}

/** One repository as a bare Git folder, which Git itself can read. Objects are only ever added. */
export class GitFolder {
  readonly #folder: string;

  constructor(folder: string) {
    this.#folder = folder;
  }

  async prepare() {
    await mkdir(join(this.#folder, 'objects'), { recursive: true, mode: 0o700 });
    await mkdir(join(this.#folder, 'refs/heads'), { recursive: true, mode: 0o700 });
    await placeFile(this.#folder, join(this.#folder, 'HEAD'), 'ref: refs/heads/main\n');
    const config = '[core]\n\trepositoryformatversion = 0\n\tbare = true\n';
    await placeFile(this.#folder, join(this.#folder, 'config'), config);
  }

  /** An object in its stored form; nothing when the repository has none of that id. */
  stored(id: string): Promise<Buffer | undefined> {
    return readObject(this.#folder, id);
  }

  async body(id: string): Promise<Buffer | undefined> {
    const stored = await this.stored(id);
    return stored?.subarray(stored.indexOf(0) + 1);
  }

  async add(type: ObjectType, body: Uint8Array): Promise<string> {
    const stored = storedForm(type, body);
    const id = objectIdOf(stored);
    if (!(await this.stored(id))) await writeObject(this.#folder, id, stored);
    return id;
  }

  /** How many objects lie here, those of saves that came to nothing included. */
  async objectCount(): Promise<number> {
    const objects = join(this.#folder, 'objects');
    const folders = await readdir(objects);
    const names = await Promise.all(folders.map((name) => readdir(join(objects, name))));
    return names.flat().length;
  }

  /** Writes the trees of a flat list of files and answers the root's id. */
  async addTree(files: readonly RepositoryFile[], prefix = ''): Promise<string> {
    const folders = new Map<string, RepositoryFile[]>();
    const entries: { name: string; mode: string; oid: string }[] = [];
    for (const file of files) {
      const [name = '', ...rest] = file.path.slice(prefix.length).split('/');
      if (!rest.length)
        entries.push({ name, mode: file.executable ? '100755' : '100644', oid: file.oid });
      else folders.set(name, [...(folders.get(name) ?? []), file]);
    }
    for (const [name, inner] of folders)
      entries.push({ name, mode: '40000', oid: await this.addTree(inner, `${prefix}${name}/`) });
    return this.add('tree', Buffer.concat(entries.sort(inGitOrder).map(treeEntry)));
  }

  addCommit({ tree, parent, message, actorId, createdAt }: Commit): Promise<string> {
    const seconds = Math.floor(createdAt.getTime() / 1000);
    const who = `${actorId} <${actorId}@trellane> ${seconds} +0000`;
    const lines = [
      `tree ${tree}`,
      ...(parent ? [`parent ${parent}`] : []),
      `author ${who}`,
      `committer ${who}`,
      '',
      `${message}\n`,
    ];
    return this.add('commit', Buffer.from(lines.join('\n')));
  }

  async commit(id: string): Promise<Commit | undefined> {
    const text = (await this.stored(id))?.toString('utf8');
    const header = text && /^commit \d+\0/.exec(text)?.[0];
    if (!header) return undefined;
    const body = text.slice(header.length);
    const end = body.indexOf('\n\n');
    const lines = body.slice(0, end).split('\n');
    const value = (word: string) =>
      lines.find((line) => line.startsWith(`${word} `))?.slice(word.length + 1);
    const author = /^(.*) <.*> (\d+) /.exec(value('author') ?? '');
    return {
      tree: value('tree') ?? '',
      parent: value('parent') ?? null,
      message: body.slice(end + 2).replace(/\n$/, ''),
      actorId: author?.[1] ?? '',
      createdAt: new Date(Number(author?.[2]) * 1000),
    };
  }

  /** Every file below a tree, recursively. */
  async files(tree: string, prefix = ''): Promise<RepositoryFile[]> {
    const body = (await this.body(tree)) ?? Buffer.alloc(0);
    const files: RepositoryFile[] = [];
    for (let start = 0; start < body.length; ) {
      const end = body.indexOf(0, start);
      const [mode = '', ...name] = body.toString('utf8', start, end).split(' ');
      const oid = body.toString('hex', end + 1, end + 21);
      const path = `${prefix}${name.join(' ')}`;
      if (mode === '40000') files.push(...(await this.files(oid, `${path}/`)));
      else {
        const bytes = (await this.body(oid))?.length ?? 0;
        files.push({ path, oid, executable: mode === '100755', bytes });
        // There may be thousands, and other people's requests come in between.
        await setImmediate();
      }
      start = end + 21;
    }
    return files;
  }

  /** For people who look at the folder with Git; the service itself asks the database. */
  async pointTo(commit: string) {
    await placeFile(this.#folder, join(this.#folder, 'refs/heads/main'), `${commit}\n`);
  }
}

type Entry = { name: string; mode: string; oid: string };

/** Git sorts a folder as if its name ended in a slash. */
function inGitOrder(one: Entry, other: Entry) {
  const key = ({ name, mode }: Entry) => Buffer.from(mode === '40000' ? `${name}/` : name);
  return key(one).compare(key(other));
}

const treeEntry = ({ name, mode, oid }: Entry) =>
  Buffer.concat([Buffer.from(`${mode} ${name}\0`), Buffer.from(oid, 'hex')]);
