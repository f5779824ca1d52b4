import { beforeAll, expect, test } from 'vitest';
import { loadTexts, type MessageKey, resolveLocale, translate } from './index.ts';

beforeAll(() => loadTexts('uk'));

test.each([
  ['en', { 0: 'files', 1: 'file', 1.5: 'files', 21: 'files' }],
  ['uk', { 0: 'файлів', 1: 'файл', 1.5: 'файлу', 2: 'файли', 12: 'файлів', 21: 'файл' }],
] as const)('counts files in %s', (locale, nouns) => {
  for (const [count, noun] of Object.entries(nouns))
    expect(translate(locale, 'common.fileCount', { count })).toBe(`${count} ${noun}`);
});

test('puts values in as they come', () => {
  const name = '$& {count} $1';
  expect(translate('en', 'actions.SharedAgentsNamedSetup', { name })).toBe(`${name} setup`);
});

test('names a message or a value that is missing', () => {
  // @ts-expect-error the type check refuses both, so only a key from outside gets this far
  expect(() => translate('uk', 'websites.HostingInventoryWebsiteCount', { count: 2 })).toThrow(
    'Missing saved for websites.HostingInventoryWebsiteCount',
  );
  for (const key of ['native.constructor', 'constructor.name', 'common'])
    expect(() => translate('uk', key as MessageKey & 'native.keepOpen')).toThrow(
      `Unknown interface message: ${key}`,
    );
});

test('any language without texts is English', () => {
  expect(['uk', 'en', 'de', '', null].map(resolveLocale)).toEqual(['uk', 'en', 'en', 'en', 'en']);
});
