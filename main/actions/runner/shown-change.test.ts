import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { createShownChange } from './shown-change.ts';

const { signal } = new AbortController();
const BEFORE = 'one\ntwo\nthree\nmine\n';
const after = (word: string) => ({
  'style.css': { before: BEFORE, after: BEFORE.replace('two', word) },
});
/** No file can be made beside it, so that it fails as on a disk that is full. */
const refused = { [`${'a'.repeat(235)}.css`]: { before: null, after: 'a' } };

let source: string;
let change: ReturnType<typeof createShownChange>;
const text = () => readFileSync(join(source, 'style.css'), 'utf8');
beforeEach(() => {
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'shown-')));
  source = join(root, 'source');
  mkdirSync(join(source, '.git'), { recursive: true });
  writeFileSync(join(source, 'style.css'), BEFORE);
  change = createShownChange(root, { userId: 'u', org: 'o', task: 't', attempt: 'a', source });
});

test.each([
  ['the first', []],
  ['a later', ['TWO']],
])('what %s look has brought before it failed leaves the copy again', async (_, earlier) => {
  for (const word of earlier) await change.show(after(word), signal);
  await expect(change.show({ ...after('2'), ...refused }, signal)).rejects.toThrow();
  expect(text()).toContain('2');
  expect(await change.takeBack()).toBeUndefined();
  expect(text()).toBe(BEFORE);
  expect(readdirSync(source)).toEqual(['.git', 'style.css']);
});

test('what a failed look was to replace leaves the copy, too', async () => {
  await change.show(after('TWO'), signal);
  rmSync(join(source, '.git'), { recursive: true });
  writeFileSync(join(source, '.git'), '');
  await expect(change.show(after('2'), signal)).rejects.toThrow();
  expect(text()).toContain('TWO');
  expect(await change.takeBack()).toBeUndefined();
  expect(text()).toBe(BEFORE);
});

test('the next look shows no more than its own change after one that failed', async () => {
  const more = { 'new.css': { before: null, after: 'new' } };
  await expect(change.show({ ...after('2'), ...more, ...refused }, signal)).rejects.toThrow();
  expect(await change.show(after('TWO'), signal)).toBeUndefined();
  expect(text()).toBe(after('TWO')['style.css'].after);
  expect(readdirSync(source)).toEqual(['.git', 'style.css']);
});
