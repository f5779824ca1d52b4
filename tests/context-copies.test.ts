import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, watch } from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'vite';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import {
  saveContextRepository,
  syncContextRepository,
} from '../main/repositories/context/index.ts';
import { repositorySnapshot } from '../shared/cloud/index.ts';
import { storedForm, writeObject } from '../shared/git/index.ts';
import { type ExampleWebsite, openExampleWebsite } from './support/example-website.ts';

let example: ExampleWebsite;
let endpoint: string;
const program = mkdtempSync(join(tmpdir(), 'context-work-'));
const running = new Set<ChildProcess>();

beforeAll(async () => {
  example = await openExampleWebsite();
  const { orgId, siteId } = example;
  endpoint = `/api/workspaces/${orgId}/sites/${siteId}/repositories/context`;
  await build({
    configFile: false,
    logLevel: 'error',
    ssr: { noExternal: true },
    build: {
      ssr: 'tests/support/context-work.ts',
      outDir: program,
      emptyOutDir: false,
      rolldownOptions: { output: { entryFileNames: 'work.mjs' } },
    },
  });
});
afterAll(() => example.cloud.close());

/** A working copy of the website's context on one computer. */
class Copy {
  readonly parent = mkdtempSync(join(tmpdir(), 'computer-'));
  readonly folder = join(this.parent, 'context');

  sync = () => syncContextRepository(this.folder, endpoint, example.api);
  save = () => saveContextRepository(this.folder, endpoint, example.api, []);
  read = (path: string) => readFile(join(this.folder, path), 'utf8');
  write = (path: string, text: string) => writeFile(join(this.folder, path), text);
  git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=a', '-c', 'user.email=a@example.com', ...args], {
      cwd: this.folder,
      encoding: 'utf8',
    });

  /** The texts that copies set aside hold of a file. */
  async parked(path: string) {
    const names = (await readdir(this.parent)).filter((name) => /-recovery-[^.]*$/.test(name));
    return Promise.all(names.map((name) => readFile(join(this.parent, name, path), 'utf8')));
  }
}

let mine: Copy;
let theirs: Copy;
beforeEach(async () => {
  example.faults.next = undefined;
  [mine, theirs] = [new Copy(), new Copy()];
  await Promise.all([mine.sync(), theirs.sync()]);
});
afterEach(() => {
  for (const child of running) child.kill('SIGKILL');
});

test('two people edit: different documents join, and of the same one nobody’s text is lost', async () => {
  await theirs.write('architecture.md', 'theirs');
  expect(await theirs.save()).toBe(1);
  await mine.write('trellane.md', 'mine');
  expect(await mine.save()).toBe(1);
  expect(await mine.read('architecture.md')).toBe('theirs');
  expect(await mine.parked('trellane.md')).toEqual([]);

  await theirs.write('trellane.md', 'theirs, later');
  expect(await theirs.save()).toBe(0);
  expect(await theirs.read('trellane.md')).toBe('mine');
  expect(await theirs.parked('trellane.md')).toEqual(['theirs, later']);
});

test('what an agent commits itself is saved, and 101 files in one go too', async () => {
  await mine.write('trellane.md', 'committed by the agent');
  mine.git('commit', '-qam', 'Mine');
  for (let number = 0; number < 101; number++) await mine.write(`note-${number}.md`, `${number}`);
  expect(await mine.save()).toBe(102);
  expect(mine.git('status', '--porcelain')).toBe('');
  await theirs.sync();
  expect([await theirs.read('trellane.md'), await theirs.read('note-100.md')]).toEqual([
    'committed by the agent',
    '100',
  ]);
});

test('a falsified object is not taken', async () => {
  await theirs.write('trellane.md', 'genuine');
  await theirs.save();
  const { repositoryId, files } = repositorySnapshot.parse(await example.api(endpoint));
  const { oid = '' } = files.find(({ path }) => path === 'trellane.md') ?? {};
  const repository = join(example.gitFolder, `${repositoryId}.git`);
  const before = await mine.read('trellane.md');
  await writeObject(repository, oid, storedForm('blob', Buffer.from('falsified')));
  await expect(mine.sync()).rejects.toThrow('Repository object failed verification.');
  expect(await mine.read('trellane.md')).toBe(before);
  await writeObject(repository, oid, storedForm('blob', Buffer.from('genuine')));
  await mine.sync();
  expect(await mine.read('trellane.md')).toBe('genuine');
});

/** Runs the work in a process of its own, which is killed as soon as `kill` is called. */
async function interrupted(work: 'sync' | 'save', arrange: (kill: () => void) => () => void) {
  const { cloud, cookie } = example;
  const args = [join(program, 'work.mjs'), work, mine.folder, endpoint, cloud.origin, cookie];
  const child = spawn(process.execPath, args, { stdio: 'inherit' });
  running.add(child);
  const release = arrange(() => child.kill('SIGKILL'));
  const [, signal] = await once(child, 'exit');
  running.delete(child);
  release();
  expect(signal).toBe('SIGKILL');
}

const atRequest = (suffix: string, count: number) => (kill: () => void) => {
  let seen = 0;
  example.faults.next = (_method, path) => {
    if (path.endsWith(suffix) && ++seen === count) kill();
    return undefined;
  };
  return () => {
    example.faults.next = undefined;
  };
};
const whenBeside = (name: RegExp) => (kill: () => void) => {
  const watcher = watch(mine.parent, (_event, file) => {
    if (name.test(file ?? '')) kill();
  });
  return () => watcher.close();
};

test.each([
  ['while objects come', atRequest('/objects', 2)],
  ['while the new copy is built', whenBeside(/^context-incoming-/)],
  ['while the copies change places', whenBeside(/^context-recovery-.*\.json$/)],
])('a sync killed %s loses nothing', async (_moment, moment) => {
  const text = `theirs ${Math.random()}`;
  await theirs.write('trellane.md', text);
  await theirs.write('architecture.md', text);
  await theirs.save();
  await mine.write('trellane.md', 'mine');
  await mine.write('new.md', text);
  await interrupted('sync', moment);

  await mine.sync();
  expect([await mine.read('trellane.md'), await mine.read('architecture.md')]).toEqual([
    text,
    text,
  ]);
  expect(await mine.read('new.md')).toBe(text);
  expect(await mine.parked('trellane.md')).toContain('mine');
  expect(await mine.save()).toBe(1);
});

test.each([
  ['before the first answer', '/files', 1],
  ['between two batches', '/files', 2],
  ['after the last one', '/repositories/context', 1],
])('a save killed %s is completed by the next', async (_moment, request, count) => {
  const text = `saved ${Math.random()}`;
  for (let number = 0; number < 120; number++) await mine.write(`note-${number}.md`, text);
  await interrupted('save', atRequest(request, count));

  // The service may still carry out what the killed one has asked for last, beside the next save.
  await mine.save().catch(() => mine.save());
  expect(mine.git('status', '--porcelain')).toBe('');
  expect(await mine.parked('note-0.md')).toEqual([]);
  await theirs.sync();
  for (const path of ['note-0.md', 'note-119.md']) expect(await theirs.read(path)).toBe(text);
});

test('the largest files that may be saved come through whole, and a larger one stays here', async () => {
  const sizes = [8_000_000, 7_999_999];
  const files = sizes.map((size) => randomBytes(size));
  for (const [number, data] of files.entries())
    await writeFile(join(mine.folder, `plan-${number}.pdf`), data);
  expect(await mine.save()).toBe(2);
  await theirs.sync();
  for (const [number, data] of files.entries())
    expect(data.equals(await readFile(join(theirs.folder, `plan-${number}.pdf`)))).toBe(true);

  await writeFile(join(mine.folder, 'plan-0.pdf'), randomBytes(8_000_001));
  expect(await mine.save()).toBe(0);
});
