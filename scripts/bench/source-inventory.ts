/*
 * Compares `boundFiles` on a Git working copy of 5,000 files with reading and hashing the same
 * files in turn. The files are written and committed once, and both sides then work on that
 * unchanged folder, which is removed after the last run.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { boundFiles } from '../../main/actions/source/index.ts';
import { ratioOf, timed } from '../measuring.ts';

const FILES = 5000;
const RUNS = 9;

/** Before and after an Action works in a person's working copy, every file of it is looked at. */
export async function measure() {
  // The temporary folder can lie behind a link, as on macOS; the resolved path is the one that Git
  // reports for it.
  const root = realpathSync(mkdtempSync(join(tmpdir(), 'source-inventory-')));
  const paths = Array.from({ length: FILES }, (_, number) => `part-${number % 50}/${number}.php`);
  for (let part = 0; part < 50; part++) mkdirSync(join(root, `part-${part}`));
  for (const path of paths) writeFileSync(join(root, path), `<?php // ${path}\n`.repeat(60));
  const git = (...args: string[]) => execFileSync('git', args, { cwd: root });
  git('init', '-q');
  git('add', '.');
  // The name and address come with the command, so the commit does not depend on how Git is set up
  // on this computer.
  git('-c', 'user.name=A', '-c', 'user.email=a@b.c', 'commit', '-q', '-m', 'First');

  const { signal } = new AbortController();
  const read = async () => {
    for (const path of paths)
      createHash('sha256')
        .update(await readFile(join(root, path)))
        .digest('hex');
  };
  const ratio = await ratioOf(
    () => timed(() => boundFiles(root, signal)),
    () => timed(read),
    RUNS,
  );
  rmSync(root, { recursive: true });
  return [
    {
      name: `the inventory of a bound working copy of ${FILES} files, to reading and hashing them one by one`,
      ratio,
      limit: 4,
    },
  ];
}
