/*
 * Tests the store of interface languages on a real file, then the request function that the window
 * uses on top of it. The file tests cover what each kind of content reads as, the order of saves,
 * and failures in reading and in writing. A fresh folder for each test lets them also check that
 * no temporary file stays behind.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { createInterfaceLanguageRequest, InterfaceLanguages } from './index.ts';

let folder: string;
let file: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'trellane-languages-'));
  file = join(folder, 'interface-languages.json');
});
async function load() {
  const languages = new InterfaceLanguages(file);
  await languages.load();
  return languages;
}

// The last column shows what loading did to the other entries: "de" became "en" in memory, so the
// save for b writes it out as "en".
test.each([
  ['no file', undefined, 'en', '{"b":"uk"}\n'],
  ['a choice', '{"a":"uk"}', 'uk', '{"a":"uk","b":"uk"}\n'],
  ['a language that is none', '{"a":"de"}', 'en', '{"a":"en","b":"uk"}\n'],
  ['a list', '["uk"]', 'en', '{"b":"uk"}\n'],
  ['half a file', '{"a":"uk"', 'en', '{"b":"uk"}\n'],
])('reads %s, and saves the next choice', async (_case, text, expected, saved) => {
  if (text) await writeFile(file, text);
  const languages = await load();
  expect(languages.get('a')).toBe(expected);
  expect(await languages.save('b', 'uk')).toBe('uk');
  expect(await readFile(file, 'utf8')).toBe(saved);
  expect(await readdir(folder)).toEqual(['interface-languages.json']);
});

test('the last of two quick choices wins, also after one that fails', async () => {
  const languages = await load();
  // All three are called before any is awaited. "xx" is refused before it joins the queue, so it
  // cannot hold up the "en" behind it.
  const choices = [languages.save('a', 'uk'), languages.save('a', 'xx'), languages.save('a', 'en')];
  expect((await Promise.allSettled(choices)).map(({ status }) => status)).toEqual([
    'fulfilled',
    'rejected',
    'fulfilled',
  ]);
  expect(languages.get('a')).toBe('en');
  expect(await readFile(file, 'utf8')).toBe('{"a":"en"}\n');
});

test('a file that cannot be read is never written over', async () => {
  // A folder in the file's place makes reading fail with something other than a missing file.
  await mkdir(file);
  const languages = await load();
  // The path is free again, but the store keeps the failure from loading and goes on refusing to
  // save.
  await rm(file, { recursive: true });
  await expect(languages.save('a', 'uk')).rejects.toThrow('EISDIR');
  expect(languages.get('a')).toBe('en');
  expect(await readdir(folder)).toEqual([]);
});

test('a failed write keeps the old choice and leaves nothing behind', async () => {
  const languages = await load();
  // Made only after loading, which found no file, so saving is allowed and it is the write itself
  // that fails.
  await mkdir(join(file, 'in the way'), { recursive: true });
  await expect(languages.save('a', 'uk')).rejects.toThrow();
  expect(languages.get('a')).toBe('en');
  expect(await readdir(folder)).toEqual(['interface-languages.json']);
});

test('answers the window for the person who is signed in', async () => {
  let languages: InterfaceLanguages | undefined;
  let actor: string | undefined;
  const request = createInterfaceLanguageRequest({
    languages: () => languages,
    actor: () => actor,
  });
  await expect(request(undefined)).rejects.toThrow('Language preferences are not ready.');
  languages = await load();
  expect(await request(undefined)).toEqual({ userId: null, locale: 'en' });
  await expect(request('uk')).rejects.toThrow('Sign in before changing language.');
  actor = 'a';
  expect(await request('uk')).toEqual({ userId: 'a', locale: 'uk' });
  expect(await request(undefined)).toEqual({ userId: 'a', locale: 'uk' });
  // Only undefined asks for the current language; null counts as a choice and is refused as no
  // locale.
  await expect(request(null)).rejects.toThrow('Invalid interface language.');
});
