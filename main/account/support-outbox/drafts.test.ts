/*
 * Checks, with and without a usable keyring, that drafts are kept apart by person and part, and
 * that signing out removes only one's own. The same steps run for both cases on a real folder,
 * with reversed text as the sealed form.
 */
import { existsSync, mkdtempSync, readdirSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createSupportDrafts } from './drafts.ts';

test.each([
  { name: 'with a keyring', usable: true, left: 'Secret words' },
  { name: 'without a keyring', usable: false, left: '' },
])('$name a draft lasts for its person alone, until they sign out', ({ usable, left }) => {
  const folder = join(mkdtempSync(join(tmpdir(), 'drafts-')), 'drafts');
  let user = 'u1';
  const start = () =>
    createSupportDrafts({
      folder,
      secrets: {
        encryptString: (text) => Buffer.from(text).reverse(),
        decryptString: (sealed) => Buffer.from(sealed).reverse().toString(),
      },
      usable: () => usable,
      user: () => user,
    });
  const app = start();
  app.handle({ part: 'words', text: 'Secret words' });
  expect(app.handle({ part: 'files' }).text).toBe('');
  user = 'u2';
  expect(app.handle({ part: 'words' }).text).toBe('');
  user = 'u1';
  const endsWithApp = !usable;
  expect(app.handle({ part: 'words' })).toEqual({ text: 'Secret words', endsWithApp });
  expect(existsSync(folder)).toBe(usable);

  // A second start has none of the first one's memory, so it finds only what was sealed on the
  // disk: the words with a keyring, nothing without one.
  const again = start();
  again.forget('u2');
  expect(again.handle({ part: 'words' }).text).toBe(left);
  again.forget('u1');
  expect(again.handle({ part: 'words' }).text).toBe('');
  expect(existsSync(folder) ? readdirSync(folder) : []).toEqual([]);
});
