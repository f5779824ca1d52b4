/*
 * Builds a real folder in the temp directory and checks which paths studyDocumentHashes accepts
 * and which message each refusal carries. One ordinary document is the accepted case; the others
 * are a file that is too large, a symlinked directory, a hard link and badly formed paths. The
 * fixtures must exist before the calls, since the function looks at the disk.
 */
import { mkdtempSync } from 'node:fs';
import { link, mkdir, symlink, truncate, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hashOf } from '../../../shared/hash.ts';
import { safeToolMessage } from '../../base/errors/index.ts';
import { studyDocumentHashes } from './study-documents.ts';

test('a Study’s documents are read only where they are plain files of the context', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'study-'));
  const context = join(folder, '.trellane/context');
  await mkdir(join(context, 'docs'), { recursive: true });
  await writeFile(join(context, 'docs/a.md'), 'a');
  await writeFile(join(context, 'large.md'), '');
  // Truncate extends the empty file to 9,000,000 bytes, past the size limit, without writing that
  // much content.
  await truncate(join(context, 'large.md'), 9_000_000);
  await symlink(join(context, 'docs'), join(context, 'linked'));
  await writeFile(join(folder, 'secret'), 'secret');
  // The second name raises the link count to 2, which gives away a file also reachable from
  // outside the context.
  await link(join(folder, 'secret'), join(context, 'hard.md'));

  const hashes = (...paths: string[]) => studyDocumentHashes(folder, paths);
  expect(await hashes('docs/a.md')).toEqual([{ path: 'docs/a.md', hash: hashOf('a') }]);
  /** What the agent hears. */
  const refusal = (...paths: string[]) => hashes(...paths).then(() => 'none', safeToolMessage);
  const duplicates = 'Choose the fixed Study targets without duplicates.';
  expect(await refusal()).toBe(duplicates);
  expect(await refusal('docs/a.md', 'docs/a.md')).toBe(duplicates);
  // The last name has 503 characters, over the limit of 500.
  const unfit = ['notes/plan.txt', '../a.md', 'docs//a.md', `${'a'.repeat(500)}.md`];
  for (const path of [...unfit, '.trellane/context/docs/a.md'])
    expect(await refusal(path)).toBe('Use the saved relative Study document path.');
  for (const path of ['large.md', 'linked/a.md', 'hard.md', 'docs/a.md/b.md'])
    expect(await refusal(path)).toContain('is not a plain local file; preserve the draft.');
  expect(await refusal('docs/missing.md')).toContain('docs/missing.md is not there.');
});
