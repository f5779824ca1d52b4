import { mkdtemp, readdir, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { studyDevice } from './index.ts';

test('simultaneous first callers get one id, which stays', async () => {
  const root = join(await mkdtemp(join(tmpdir(), 'trellane-device-')), 'provider-workspace');
  const ids = await Promise.all(Array.from({ length: 8 }, () => studyDevice(root)));
  expect(new Set([...ids, await studyDevice(root)]).size).toBe(1);
  expect(await readdir(root)).toEqual(['study-device.json']);
});

test.each(['{"id": "x"}', 'no json'])('keeps a damaged file: %s', async (text) => {
  const root = await mkdtemp(join(tmpdir(), 'trellane-device-'));
  await writeFile(join(root, 'study-device.json'), text);
  await expect(studyDevice(root)).rejects.toThrow('The study desktop identity could not be read.');
  expect(await readFile(join(root, 'study-device.json'), 'utf8')).toBe(text);
});
