import { execFileSync } from 'node:child_process';
import { chmodSync, mkdirSync, mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import {
  chmod,
  link,
  mkdir,
  readdir,
  readFile,
  rename,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setImmediate as immediate } from 'node:timers/promises';
import { inflateSync } from 'node:zlib';
import { beforeEach, expect, test, vi } from 'vitest';
import type { ContextSaveRequest } from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { CloudRequestError } from '../../base/errors/index.ts';
import {
  type RepositoryApi,
  retainContextLocally,
  type SetAsideEdits,
  saveContextRepository,
  syncContextRepository,
  unsavedIn,
} from './index.ts';

// Each asks Git many times.
vi.setConfig({ testTimeout: 150_000 });
const endpoint = '/api/repositories/context';

/** A cloud repository over Git itself, as strict as the real one about who saved last. */
class CloudRepository {
  folder = mkdtempSync(join(tmpdir(), 'cloud-'));
  requests: { path: string; body?: unknown }[] = [];
  answer: RepositoryApi = this.serve.bind(this);

  constructor() {
    this.git('init', '-q', '-b', 'main');
  }

  git(...args: string[]) {
    const name = ['-c', 'user.name=cloud', '-c', 'user.email=cloud@example.org'];
    return execFileSync('git', [...name, ...args], { cwd: this.folder, stdio: 'pipe' });
  }

  head() {
    return this.git('rev-parse', '--verify', '-q', 'HEAD').toString().trim();
  }

  commit(files: Record<string, string | null>) {
    for (const [path, text] of Object.entries(files)) {
      if (text === null) this.git('rm', '-rq', path);
      else {
        mkdirSync(dirname(join(this.folder, path)), { recursive: true });
        writeFileSync(join(this.folder, path), text);
      }
    }
    this.git('add', '-A');
    this.git('commit', '-qm', 'Cloud');
    return this.head();
  }

  async serve(path: string, _method?: string, body?: unknown): Promise<unknown> {
    this.requests.push({ path, body });
    if (path === endpoint) return this.snapshot();
    if (path.endsWith('/objects'))
      return (body as { oids: string[] }).oids.map((oid) => {
        const stored = join(this.folder, '.git/objects', oid.slice(0, 2), oid.slice(2));
        return { oid, data: inflateSync(readFileSync(stored)).toString('base64') };
      });
    return this.save(body as ContextSaveRequest);
  }

  snapshot() {
    let commit: string;
    try {
      commit = this.git('log', '-1', '--format=%H %T').toString().trim();
    } catch {
      return { repositoryId: null, head: null, tree: null, files: [] };
    }
    const [head = '', tree = ''] = commit.split(' ');
    const rows = this.git('ls-tree', '-rl', 'HEAD').toString().trim().split('\n');
    const files = rows.map((row) => {
      const [mode, , oid = '', bytes, path = ''] = row.split(/\s+/);
      return { path, oid, executable: mode === '100755', bytes: Number(bytes) };
    });
    return { repositoryId: null, head, tree, files };
  }

  save({ expectedHead, files }: ContextSaveRequest) {
    const { head } = this.snapshot();
    if (head !== expectedHead) throw new CloudRequestError('Somebody saved first.', 409);
    for (const { path, data, executable } of files) {
      mkdirSync(dirname(join(this.folder, path)), { recursive: true });
      writeFileSync(join(this.folder, path), Buffer.from(data, 'base64'));
      chmodSync(join(this.folder, path), executable ? 0o755 : 0o644);
    }
    this.git('add', '-A');
    this.git('commit', '-qm', 'Saved');
    return { head: this.head() };
  }
}

let cloud: CloudRepository;
let dir: string;
beforeEach(() => {
  cloud = new CloudRepository();
  dir = join(mkdtempSync(join(tmpdir(), 'copy-')), 'context');
});
const sync = () => syncContextRepository(dir, endpoint, cloud.answer);
const save = (documents: Parameters<typeof saveContextRepository>[3] = []) =>
  saveContextRepository(dir, endpoint, cloud.answer, documents);
const text = (path: string) => readFile(join(dir, path), 'utf8');
const write = (path: string, content: string) => writeFile(join(dir, path), content);
const status = () =>
  execFileSync('git', ['status', '--porcelain'], { cwd: dir, encoding: 'utf8' }).trim();
const beside = async () => (await readdir(join(dir, '..'))).filter((name) => name !== 'context');
const saves = () => cloud.requests.filter(({ path }) => path.endsWith('/files'));

test('brings the whole history, follows the cloud, and Git reads the copy', async () => {
  expect((await sync()).head).toBeNull();
  cloud.commit({ 'trellane.md': 'one', 'docs/a.md': 'a', 'docs/b.md': 'b' });
  await sync();
  expect(await text('docs/a.md')).toBe('a');
  cloud.commit({ 'trellane.md': 'two', 'docs/a.md': null, 'docs/b.md': null, docs: 'now a file' });
  await sync();
  expect([await text('trellane.md'), await text('docs')]).toEqual(['two', 'now a file']);
  cloud.commit({ docs: null, 'docs/c/d.md': 'a folder again' });
  await sync();
  expect(await text('docs/c/d.md')).toBe('a folder again');
  expect(status()).toBe('');
  expect(execFileSync('git', ['fsck', '--strict'], { cwd: dir, stdio: 'pipe' }).toString()).toBe(
    '',
  );

  cloud.requests = [];
  await write('trellane.md', 'edited here');
  await sync();
  expect(cloud.requests.map(({ path }) => path)).toEqual([endpoint]);
  expect([await text('trellane.md'), await beside()]).toEqual(['edited here', []]);
});

test('a save reaches the cloud, joins what others saved and sets nothing aside', async () => {
  cloud.commit({ 'trellane.md': 'one', 'notes.md': 'n', '.gitignore': 'cache\n.venv/\n' });
  await sync();
  await write('trellane.md', 'mine');
  await write('new.md', 'new');
  await write('cache', 'left here');
  await write('.DS_Store', 'left here');
  mkdirSync(join(dir, '.venv'));
  mkdirSync(join(dir, 'tools/node_modules/pad'), { recursive: true });
  await write('tools/node_modules/pad/README.md', 'left here');
  expect(await save()).toBe(2);
  expect(await save()).toBe(0);
  cloud.commit({ 'notes.md': 'theirs' });
  await write('new.md', 'newer');
  expect(await save()).toBe(1);
  expect(cloud.git('show', 'HEAD:new.md').toString()).toBe('newer');
  expect(await text('notes.md')).toBe('theirs');
  expect((await beside()).filter((name) => !name.startsWith('context-save-'))).toEqual([]);
  expect(cloud.git('ls-files').toString()).toBe('.gitignore\nnew.md\nnotes.md\ntrellane.md\n');
});

test('two agents and a person write in one document, and every line is there', async () => {
  cloud.commit({ 'changelog/daily.md': '# Changes\n' });
  const other = join(mkdtempSync(join(tmpdir(), 'copy-')), 'context');
  for (const copy of [dir, other]) await syncContextRepository(copy, endpoint, cloud.answer);
  const written: string[] = [];
  const add = async (path: string, line: string) => {
    written.push(line);
    await writeFile(path, (await readFile(path, 'utf8')).replace(/\n*$/, `\n${line}\n`));
  };
  for (let time = 1; time <= 3; time++) {
    for (const copy of [dir, other]) await add(join(copy, 'changelog/daily.md'), `${copy} ${time}`);
    await add(join(cloud.folder, 'changelog/daily.md'), `person ${time}`);
    cloud.commit({});
    for (const copy of [dir, other]) await saveContextRepository(copy, endpoint, cloud.answer, []);
  }
  const saved = cloud.git('show', 'HEAD:changelog/daily.md').toString().split('\n');
  expect(saved.filter(Boolean).sort()).toEqual(['# Changes', ...written].sort());
  expect((await beside()).filter((name) => !name.startsWith('context-save-'))).toEqual([]);
});

test.each([
  // One skill counts as a whole; of other files each stands for itself, and stays where it is.
  ['skills', ['ready/SKILL.md', 'ready/new.md'], 'Ready-made.', 1],
  ['context', ['ready/new.md'], 'Edited.', 2],
])(
  'one refused file in %s holds nothing else up, and what was written is kept',
  async (kind, paths, after, count) => {
    const place = `/api/repositories/${kind}`;
    const setAside: SetAsideEdits[] = [];
    const answer: RepositoryApi = async (path, method, body) => {
      const files = path.endsWith('/files') ? (body as ContextSaveRequest).files : [];
      if (files.some((file) => file.path === 'ready/new.md'))
        throw new CloudRequestError('Brightfen keeps it up to date.', 400);
      return cloud.answer(path.replace(place, endpoint), method, body);
    };
    const saveTo = () =>
      saveContextRepository(dir, place, answer, [], undefined, {
        setAside: (edits) => setAside.push(edits),
      });
    cloud.commit({ 'ready/SKILL.md': 'Ready-made.', 'own/SKILL.md': 'Own.' });
    await sync();
    await write('ready/SKILL.md', 'Edited.');
    await write('ready/new.md', 'New.');
    await write('own/SKILL.md', 'Edited, too.');
    expect(await saveTo()).toBe(count);
    expect(cloud.git('show', 'HEAD:own/SKILL.md').toString()).toBe('Edited, too.');
    expect(await text('ready/SKILL.md')).toBe(after);
    expect(setAside).toMatchObject([
      { repository: place, refusal: 'Brightfen keeps it up to date.' },
    ]);
    const [{ folder = '', paths: kept = [] } = {}] = setAside;
    expect([...kept].sort()).toEqual(paths);
    expect(await readFile(join(folder, 'ready/new.md'), 'utf8')).toBe('New.');
    const receipts = (await beside()).filter((name) => name.startsWith('context-save-'));
    const states = receipts.map(
      (name) => JSON.parse(readFileSync(join(dir, '..', name), 'utf8')).state,
    );
    expect(new Set(states)).toEqual(new Set(['saved']));
  },
);

test('the same document edited in both places: the cloud’s stands, the local one is kept', async () => {
  cloud.commit({ 'a.md': 'a', 'b.md': 'b', 'gone.md': 'g' });
  await sync();
  cloud.commit({ 'a.md': 'theirs', 'new.md': 'theirs' });
  await write('a.md', 'mine');
  await write('b.md', 'mine too');
  await write('New.md', 'one file with the cloud’s on many computers');
  await rm(join(dir, 'gone.md'));
  const { recovery } = await sync();
  expect(recovery).toMatchObject({ retained: ['b.md'], conflicts: ['New.md', 'a.md', 'gone.md'] });
  expect([await text('a.md'), await text('b.md')]).toEqual(['theirs', 'mine too']);
  expect(await readFile(join(recovery?.folder ?? '', 'a.md'), 'utf8')).toBe('mine');
  expect(status()).toBe('M b.md');
  expect(await save()).toBe(1);
  expect(cloud.git('show', 'HEAD:b.md').toString()).toBe('mine too');
});

test.each([
  ['a file for a folder', 'docs', 'docs'],
  ['a folder for a file', 'a.md', 'a.md/inner.md'],
])(
  'an agent that takes %s does not keep its other edits from the cloud',
  async (_case, gone, taken) => {
    cloud.commit({ 'a.md': 'a', 'b.md': 'b', 'docs/c.md': 'c' });
    await sync();
    await rm(join(dir, gone), { recursive: true });
    mkdirSync(dirname(join(dir, taken)), { recursive: true });
    await write(taken, 'mine');
    await write('b.md', 'mine too');
    const answer = cloud.answer;
    cloud.answer = async (path, method, body) => {
      const files = (body as ContextSaveRequest | undefined)?.files ?? [];
      if (files.some((file) => file.path === taken)) throw new CloudRequestError('Taken.', 409);
      return answer(path, method, body);
    };
    expect(await save()).toBe(1);
    expect(cloud.git('show', 'HEAD:b.md').toString()).toBe('mine too');
    expect([await text('a.md'), await text('docs/c.md')]).toEqual(['a', 'c']);
    const [parked = ''] = (await beside()).filter((name) => /-recovery-[^.]*$/.test(name));
    expect(await readFile(join(dir, '..', parked, taken), 'utf8')).toBe('mine');
  },
);

test('what an agent commits itself is saved like any other edit', async () => {
  cloud.commit({ 'a.md': 'a', 'b.md': 'b' });
  await sync();
  await write('a.md', 'committed');
  execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@b', 'commit', '-qam', 'Mine'], {
    cwd: dir,
  });
  await write('b.md', 'only written');
  expect(await save()).toBe(2);
  expect(cloud.git('show', 'HEAD:a.md').toString()).toBe('committed');
  expect([await text('a.md'), await text('b.md'), status()]).toEqual([
    'committed',
    'only written',
    '',
  ]);
});

test('101 files go in two requests, each on top of the one before', async () => {
  cloud.commit({ 'a.md': 'a' });
  await sync();
  for (let count = 0; count < 101; count++) await write(`n${count}.md`, String(count));
  const id = 'b7a44a5c-56a5-4e0c-8f0a-0a5b0f0d7a01';
  expect(await save([{ path: 'a.md', id, revision: 3, title: 'A' }])).toBe(102);
  const [first, second] = saves().map(({ body }) => body as ContextSaveRequest);
  expect([first?.files.length, second?.files.length]).toEqual([100, 2]);
  expect(first?.expectedHead).not.toBe(second?.expectedHead);
  const files = [...(first?.files ?? []), ...(second?.files ?? [])];
  expect(files.find(({ path }) => path === 'a.md')).toMatchObject({ id, revision: 3, title: 'A' });
});

test('a download that is refused for its size goes on in halves; a gap or a surprise ends it', async () => {
  const files = Object.fromEntries(
    Array.from({ length: 30 }, (_, count) => [`f${count}.md`, String(count)]),
  );
  cloud.commit(files);
  cloud.answer = async (path, method, body) => {
    const oids = (body as { oids?: string[] })?.oids ?? [];
    if (oids.length > 7) throw new CloudRequestError('Ask for fewer repository objects.', 413);
    return cloud.serve(path, method, body);
  };
  await sync();
  expect(await text('f29.md')).toBe('29');

  const changed = (change: (objects: { oid: string; data: string }[]) => unknown) => {
    cloud.commit({ 'f1.md': String(Math.random()) });
    cloud.answer = async (path, method, body) => {
      const answer = await cloud.serve(path, method, body);
      return path.endsWith('/objects') ? change(answer as { oid: string; data: string }[]) : answer;
    };
  };
  changed((objects) => objects.slice(1));
  await expect(sync()).rejects.toThrow('Repository download is incomplete');
  changed((objects) => [...objects, ...objects]);
  await expect(sync()).rejects.toThrow('Unexpected repository object.');
  const falsified = Buffer.from('blob 1\0x').toString('base64');
  changed((objects) => objects.map(({ oid }) => ({ oid, data: falsified })));
  await expect(sync()).rejects.toThrow('Repository object failed verification.');
  expect(await text('f29.md')).toBe('29');
});

test('what no repository takes stays here and is named, and all else is saved', async () => {
  cloud.commit({ 'a.md': 'a', 'notes/b.md': 'b', 'Case.md': 'c' });
  await sync();
  const outside = join(dir, '..', 'outside');
  await mkdir(outside);
  await writeFile(join(outside, 'b.md'), 'secret');
  await symlink(join(outside, 'b.md'), join(dir, 'link.md'));
  await link(join(outside, 'b.md'), join(dir, 'hard.md'));
  await rm(join(dir, 'notes'), { recursive: true });
  await symlink(outside, join(dir, 'notes'));
  await write('café.md', 'x');
  await write('.env', 'x');
  await write(`${'a'.repeat(201)}.md`, 'x');
  await write('case.md', 'x');
  await mkdir(join(dir, 'CASE.md'));
  await write('CASE.md/inner.txt', 'x');
  await writeFile(join(dir, 'latin.md'), Buffer.from([0x63, 0xe9]));
  await writeFile(join(dir, 'large.bin'), Buffer.alloc(8_000_001));
  await write('good.md', 'saved');

  const named = Object.fromEntries(
    (await unsavedIn(dir)).left.map(({ path, reason }) => [path, reason]),
  );
  expect(named).toEqual({
    'link.md': 'link',
    'hard.md': 'link',
    notes: 'link',
    'café.md': 'name',
    '.env': 'name',
    [`${'a'.repeat(201)}.md`]: 'length',
    'case.md': 'taken',
    'CASE.md/inner.txt': 'taken',
    'latin.md': 'text',
    'large.bin': 'size',
  });
  expect(await save()).toBe(1);
  expect(
    saves().flatMap(({ body }) => (body as ContextSaveRequest).files.map(({ path }) => path)),
  ).toEqual(['good.md']);
  // The former folder is back, and nothing was written through the link.
  expect(await text('notes/b.md')).toBe('b');
  expect(await readFile(join(outside, 'b.md'), 'utf8')).toBe('secret');
});

// The system's administrator reads every file.
test.skipIf(process.getuid?.() === 0 || process.platform === 'win32')(
  'a file that may not be read stays here and is named, and all else is saved',
  async () => {
    cloud.commit({ 'a.md': 'a', 'b.md': 'b' });
    await sync();
    await write('a.md', 'closed');
    await chmod(join(dir, 'a.md'), 0);
    await write('good.md', 'saved');
    expect((await unsavedIn(dir)).left).toEqual([{ path: 'a.md', reason: 'closed' }]);
    expect(await save()).toBe(1);
    expect(await text('good.md')).toBe('saved');
    cloud.commit({ 'b.md': 'newer' });
    await sync();
    expect(await text('b.md')).toBe('newer');
  },
);

test('a link in Git’s own folder and an unsafe name from the cloud stop everything', async () => {
  cloud.commit({ 'a.md': 'a' });
  await sync();
  const linked = 'A linked context path needs attention; local files were preserved.';
  await symlink(tmpdir(), join(dir, '.git/objects/zz'));
  await expect(save()).rejects.toThrow(linked);
  await expect(sync()).rejects.toThrow(linked);
  await rm(join(dir, '.git/objects/zz'));
  cloud.answer = async () => ({
    ...cloud.snapshot(),
    files: [{ path: 'docs/con.md', oid: '0'.repeat(40), executable: false, bytes: 1 }],
  });
  await expect(sync()).rejects.toThrow('Unsafe context file path.');
});

test('what an agent writes while a newer version comes in is not overwritten', async () => {
  const files = (text: string) =>
    Object.fromEntries(Array.from({ length: 400 }, (_, count) => [`f${1000 + count}.md`, text]));
  cloud.commit(files('old'));
  await sync();
  cloud.commit(files('new'));
  const syncing = sync();
  while ((await text('f1000.md')) === 'old') await immediate();
  await write('f1399.md', 'mine');
  const { recovery } = await syncing;
  expect(recovery?.conflicts).toEqual(['f1399.md']);
  expect(await readFile(join(recovery?.folder ?? '', 'f1399.md'), 'utf8')).toBe('mine');
  expect(await text('f1399.md')).toBe('new');
});

test('a copy that must stay here is never sent', async () => {
  dir = join(dir, 'fallbacks', hashOf('x'), '.trellane', 'context');
  expect(await save()).toBe(0);
  dir = join(dir, '..', 'other');
  retainContextLocally(dir);
  expect([await save(), cloud.requests]).toEqual([0, []]);
});

test('a rebuild that was cut off between its two renames is finished by the next sync', async () => {
  cloud.commit({ 'a.md': 'a', 'b.md': 'b' });
  await sync();
  cloud.commit({ 'a.md': 'theirs' });
  await write('a.md', 'mine');
  await write('b.md', 'kept');
  const { recovery } = await sync();
  const record = JSON.parse(await readFile(`${recovery?.folder}.json`, 'utf8'));
  await rename(dir, record.staged);
  await sync();
  expect(await text('b.md')).toBe('kept');
});
