import { mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { hashOf } from '../../../shared/hash.ts';
import { type ContextChange, syncWebsiteContext } from './hand-off.ts';

const document = (number: number, path: string, content: string) => ({
  id: `b7a44a5c-56a5-4e0c-8f0a-0a5b0f0d7a0${number}`,
  path,
  title: `Title ${number}`,
  content,
  content_hash: hashOf(content),
  revision: number,
});
const plan = document(1, 'docs/plan.md', 'plan');
const odd = document(2, '../odd.md', 'odd');

let folder: string;
const at = (path: string) => join(folder, '.trellane/context', path);
const write = (path: string, text: string) => {
  mkdirSync(dirname(at(path)), { recursive: true });
  writeFileSync(at(path), text);
};
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'hand-off-'));
  write(plan.path, plan.content);
  write(`${odd.id}.md`, odd.content);
});

async function handedOver(documents: unknown[] = [plan, odd]) {
  const changes: ContextChange[] = [];
  const count = await syncWebsiteContext(folder, documents, (change) => changes.push(change));
  expect(count).toBe(changes.length);
  return changes;
}

const { id, revision, title } = plan;
test.each<[string, () => void, object[]]>([
  ['nothing', () => {}, []],
  ['a deleted file', () => rmSync(at(plan.path)), []],
  [
    'an edit',
    () => write(plan.path, 'new'),
    [{ id, revision, title, path: plan.path, content: 'new' }],
  ],
  [
    'a renamed document',
    () => renameSync(at(plan.path), at('moved.md')),
    [{ id, revision, title, path: 'moved.md', from: plan.path, content: 'plan' }],
  ],
  [
    'a document renamed and edited',
    () => {
      rmSync(at(plan.path));
      write('moved.md', 'other');
    },
    [{ title: 'moved', path: 'moved.md', content: 'other' }],
  ],
  [
    'a new file',
    () => write('notes/idea.md', 'idea'),
    [{ title: 'idea', path: 'notes/idea.md', content: 'idea' }],
  ],
  [
    'a document whose path no file can have',
    () => write(`${odd.id}.md`, 'x'),
    [{ id: odd.id, revision: 2, title: odd.title, path: odd.path, content: 'x' }],
  ],
  [
    'files that are no documents',
    () => {
      write('.hidden/a.md', 'a');
      write('.git/a.md', 'a');
      write('a.txt', 'a');
    },
    [],
  ],
])('%s is handed over as what it is', async (_name, change, expected) => {
  change();
  expect(await handedOver()).toEqual(expected);
});

test('edits that cannot be handed over are written down', async () => {
  write(plan.path, 'new');
  const { revision: _, ...withoutRevision } = plan;
  await expect(handedOver([withoutRevision, odd])).rejects.toThrow('A context revision is missing');
  const managed = join(folder, '.trellane');
  const [unsynced] = (await readdir(managed)).filter((name) => name.startsWith('unsynced-'));
  expect(JSON.parse(await readFile(join(managed, unsynced ?? ''), 'utf8'))).toEqual([
    { path: plan.path, content: 'new' },
  ]);
});

test('nothing is read through a link', async () => {
  symlinkSync(tmpdir(), at('linked'));
  expect(await handedOver()).toEqual([]);
  const elsewhere = `${folder}-elsewhere`;
  renameSync(join(folder, '.trellane'), elsewhere);
  symlinkSync(elsewhere, join(folder, '.trellane'));
  await expect(handedOver()).rejects.toThrow('Context directory was replaced');
});
