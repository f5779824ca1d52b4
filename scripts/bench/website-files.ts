/*
 * Compares `checkoutGitHubSource` with `git clone` and `git fsck` on one repository behind the
 * same endpoint. `fill` first writes 500 commits into the example repository; `get` and `clone`
 * then bring them into a new folder for each run. Both use the same cookie, one through a session
 * and the other through a header in Git's environment.
 */
import { execFile, execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { placeExampleRepositories } from '../../cloud/seed/index.ts';
import { checkoutGitHubSource } from '../../main/repositories/website-source/index.ts';
import { signedInAt } from '../../main/test-session.ts';
import { filled, websiteSourceRequests } from '../../shared/cloud/index.ts';
import { openExampleWebsite } from '../../tests/support/example-website.ts';
import { ratioOf, timed } from '../measuring.ts';

const FILES = 800;
const COMMITS = 500;
const RUNS = 5;

/** "Get the files" brings the whole history and proves it complete, as Git's own program does. */
export async function measure() {
  const gitHubFolder = mkdtempSync(join(tmpdir(), 'github-'));
  const { cloud, cookie, orgId, siteId } = await openExampleWebsite({ gitHubFolder });
  await placeExampleRepositories(cloud);
  fill(join(gitHubFolder, 'robin-vale/harbor-bakery.git'));
  const endpoint = filled(websiteSourceRequests.binding, { org: orgId, site: siteId }).path;
  const { origin } = cloud;
  const { signal } = new AbortController();
  // Git reads numbered pairs of key and value from its environment, here one. The header thus
  // holds for these commands alone and is written into no configuration file.
  const header = { GIT_CONFIG_COUNT: '1', GIT_CONFIG_KEY_0: 'http.extraHeader' };
  const env = { ...process.env, ...header, GIT_CONFIG_VALUE_0: `Cookie: ${cookie}` };

  const folder = mkdtempSync(join(tmpdir(), 'website-files-'));
  const get = async (cwd: string) => {
    mkdirSync(cwd);
    const got = { cwd, endpoint, person: signedInAt(origin, cookie).session, signal };
    const { history } = await checkoutGitHubSource(got);
    // Fewer commits would be less work than the full clone on the other side, and the ratio would
    // mean nothing.
    if (history !== 'full') throw new Error('The history did not come along.');
  };
  const clone = async (copy: string) => {
    await git(['clone', '-q', `${origin}${endpoint}/git`, copy], env);
    await git(['-C', copy, 'fsck', '--full', '--no-progress'], env);
  };
  const ratio = await ratioOf(
    (run) => timed(() => get(join(folder, `got-${run}`))),
    (run) => timed(() => clone(join(folder, `cloned-${run}`))),
    RUNS,
  );
  rmSync(folder, { recursive: true });
  await cloud.close();
  return [
    {
      name: `getting ${FILES} files with ${COMMITS} commits, to git clone and git fsck through the same proxy`,
      ratio,
      limit: 4,
    },
  ];
}

/** The service that answers it runs in this process, which must not wait meanwhile. */
const git = (args: string[], env: NodeJS.ProcessEnv) => promisify(execFile)('git', args, { env });

/** The first commit brings every file, each later one changes some. */
function fill(repository: string) {
  // Makes `fast-import` insist on the closing `done`, so that a stream cut short fails instead of
  // passing for a whole one.
  const lines = ['feature done'];
  for (let commit = 0; commit < COMMITS; commit++) {
    const author = `Ana <ana@example.com> ${1_700_000_000 + commit * 3600} +0000`;
    // The 6 is the length of `Change` in bytes. Without a `from` line, each later commit follows
    // the one before it on the branch.
    lines.push('commit refs/heads/main', `committer ${author}`, 'data 6', 'Change');
    if (!commit) lines.push('deleteall');
    const changed = commit ? 3 : FILES;
    for (let index = 0; index < changed; index++) {
      // The three changed files move on by seven with each commit and wrap around: commit 1
      // changes 7, 8 and 9, commit 114 changes 798, 799 and 0.
      const file = (commit * 7 + index) % FILES;
      // Plain ASCII, so its `length` is also the number of bytes that `data` must announce.
      const content = `<?php // ${commit} ${file}\n`.repeat(100);
      lines.push(
        `M 100644 inline part-${file % 40}/${file}.php`,
        `data ${content.length}`,
        content,
      );
    }
  }
  const input = `${lines.join('\n')}\ndone\n`;
  // The first commit has no parent, so a `main` that already exists would not be moved to the new
  // history without `--force`.
  execFileSync('git', ['--git-dir', repository, 'fast-import', '--quiet', '--force'], { input });
}
