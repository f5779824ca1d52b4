import { existsSync } from 'node:fs';
import { mkdir, open, readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setImmediate } from 'node:timers/promises';
import type { RepositoryFile } from '../../shared/cloud/index.ts';
import {
  bodyLength,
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
  /** Folders with new names, which a power cut could still take. */
  readonly #unsettled = new Set<string>();

  constructor(folder: string) {
    this.#folder = folder;
  }

  get isThere(): boolean {
    return existsSync(this.#folder);
  }

  async prepare() {
    await mkdir(join(this.#folder, 'objects'), { recursive: true, mode: 0o700 });
    await mkdir(join(this.#folder, 'refs/heads'), { recursive: true, mode: 0o700 });
    const flush = true;
    await placeFile(this.#folder, join(this.#folder, 'HEAD'), 'ref: refs/heads/main\n', { flush });
    const config = '[core]\n\trepositoryformatversion = 0\n\tbare = true\n';
    await placeFile(this.#folder, join(this.#folder, 'config'), config, { flush });
    this.#unsettled.add(this.#folder).add(dirname(this.#folder));
    await this.settle();
  }

  /** From here on, nothing that was added gets lost in a power cut. The database may name it. */
  async settle() {
    await Promise.all([...this.#unsettled].map(settleNames));
    this.#unsettled.clear();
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
    if (!(await this.stored(id))) await writeObject(this.#folder, id, stored, { flush: true });
    // One that was there may come from a save that has not got this far yet.
    const objects = join(this.#folder, 'objects');
    this.#unsettled.add(objects).add(join(objects, id.slice(0, 2)));
    return id;
  }

  /** How many objects lie here, those of saves that came to nothing included. */
  async objectCount(): Promise<number> {
    const objects = join(this.#folder, 'objects');
    const folders = await readdir(objects);
    const names = await Promise.all(folders.map((name) => readdir(join(objects, name))));
    return names.flat().length;
  }

  /** Writes the trees of a flat list of files where something in them has changed, and answers the root's id. */
  async addTree(
    files: readonly RepositoryFile[],
    changed: ReadonlySet<string>,
    prefix = '',
  ): Promise<string> {
    const folders = new Map<string, RepositoryFile[]>();
    const entries: { name: string; mode: string; oid: string }[] = [];
    for (const file of files) {
      // All files of a deep folder come by here once for each step there.
      const end = file.path.indexOf('/', prefix.length);
      const name = file.path.slice(prefix.length, end < 0 ? undefined : end);
      const inner = folders.get(name);
      if (end < 0)
        entries.push({ name, mode: file.executable ? '100755' : '100644', oid: file.oid });
      else if (inner) inner.push(file);
      else folders.set(name, [file]);
    }
    for (const [name, inner] of folders)
      entries.push({
        name,
        mode: '40000',
        oid: await this.addTree(inner, changed, `${prefix}${name}/`),
      });
    const body = Buffer.concat(entries.sort(inGitOrder).map(treeEntry));
    return changed.has(prefix) ? this.add('tree', body) : objectIdOf(storedForm('tree', body));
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
    const files: RepositoryFile[] = [];
    for (const { name, mode, oid } of await this.#entries(tree)) {
      const path = `${prefix}${name}`;
      if (mode === '40000') files.push(...(await this.files(oid, `${path}/`)));
      else files.push(this.#file(path, { mode, oid }));
      // There may be thousands, and other people's requests come in between.
      await setImmediate();
    }
    return files;
  }

  /** The paths of the files in which two trees differ. What both hold alike is not read. */
  async differing(one: string | undefined, other: string | undefined, prefix = '') {
    const [ones, others] = await Promise.all(
      [one, other].map((tree) => (tree ? this.#entries(tree) : [])),
    );
    const names = new Set([...(ones ?? []), ...(others ?? [])].map(({ name }) => name));
    const paths: string[] = [];
    for (const name of names) {
      const sides = [ones, others].map((entries) => entries?.find((entry) => entry.name === name));
      if (sides[0]?.oid === sides[1]?.oid) continue;
      const path = `${prefix}${name}`;
      if (sides.some((side) => side && side.mode !== '40000')) paths.push(path);
      const [from, to] = sides.map((side) => (side?.mode === '40000' ? side.oid : undefined));
      if (from || to) paths.push(...(await this.differing(from, to, `${path}/`)));
    }
    return paths;
  }

  /** One file below a tree, for which no other is read. */
  async file(tree: string, path: string): Promise<RepositoryFile | undefined> {
    const steps = path.split('/');
    let at: Omit<Entry, 'name'> | undefined = { mode: '40000', oid: tree };
    for (const step of steps) {
      if (at?.mode !== '40000') return undefined;
      at = (await this.#entries(at.oid)).find(({ name }) => name === step);
    }
    return at && at.mode !== '40000' ? this.#file(path, at) : undefined;
  }

  #file(path: string, { mode, oid }: Omit<Entry, 'name'>): RepositoryFile {
    return { path, oid, executable: mode === '100755', bytes: bodyLength(this.#folder, oid) };
  }

  async #entries(tree: string): Promise<Entry[]> {
    const body = (await this.body(tree)) ?? Buffer.alloc(0);
    const entries: Entry[] = [];
    for (let start = 0; start < body.length; ) {
      const end = body.indexOf(0, start);
      const [mode = '', ...name] = body.toString('utf8', start, end).split(' ');
      entries.push({ name: name.join(' '), mode, oid: body.toString('hex', end + 1, end + 21) });
      start = end + 21;
    }
    return entries;
  }

  /** For people who look at the folder with Git; the service itself asks the database. */
  async pointTo(commit: string) {
    const branch = join(this.#folder, 'refs/heads/main');
    const known = await readFile(branch, 'utf8').catch(() => '');
    if (known !== `${commit}\n`) await placeFile(this.#folder, branch, `${commit}\n`);
  }
}

/** Makes the names in a folder outlast a power cut. Windows does so by itself, and lets nobody ask for it. */
async function settleNames(path: string) {
  if (process.platform === 'win32') return;
  const folder = await open(path);
  await folder.sync().finally(() => folder.close());
}

type Entry = { name: string; mode: string; oid: string };

/** Git sorts a folder as if its name ended in a slash. */
function inGitOrder(one: Entry, other: Entry) {
  const key = ({ name, mode }: Entry) => Buffer.from(mode === '40000' ? `${name}/` : name);
  return key(one).compare(key(other));
}

const treeEntry = ({ name, mode, oid }: Entry) =>
  Buffer.concat([Buffer.from(`${mode} ${name}\0`), Buffer.from(oid, 'hex')]);
