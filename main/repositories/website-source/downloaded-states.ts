import fs from 'node:fs';
import { appendFile, mkdir, readdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { gitLibrary, newestKnown } from '../context/index.ts';

/** Git's own record of where the branches of GitHub have been, which Git writes at each fetch and its library does not. */
const LOGS = '.git/logs/refs/remotes/origin';

/** Notes where a branch of GitHub is, before another download moves it. */
export async function noteDownloaded(dir: string, branch: string): Promise<void> {
  const git = await gitLibrary();
  const ref = `refs/remotes/origin/${branch}`;
  const commit = await git.resolveRef({ fs, dir, ref }).catch(() => undefined);
  if (!commit || (await downloadedStates(dir)).has(commit)) return;
  const file = join(dir, LOGS, branch);
  await mkdir(dirname(file), { recursive: true });
  const at = Math.floor(Date.now() / 1000);
  await appendFile(
    file,
    `${commit} ${commit} Trellane <support@trellane.example> ${at} +0000\tfetch\n`,
  );
}

/** Every commit that a branch of GitHub has stood at while it was downloaded here. */
export async function downloadedStates(dir: string): Promise<ReadonlySet<string>> {
  const states = new Set<string>();
  for (const name of await readdir(join(dir, LOGS), { recursive: true }).catch(() => [])) {
    const text = await readFile(join(dir, LOGS, name), 'utf8').catch(() => '');
    for (const [, before = '', after = ''] of text.matchAll(/^([0-9a-f]{40}) ([0-9a-f]{40}) /gm))
      states.add(before).add(after);
  }
  states.delete('0'.repeat(40));
  return states;
}

/** Where the branches of GitHub stood at the last download. */
export async function downloadedTips(dir: string): Promise<ReadonlySet<string>> {
  const git = await gitLibrary();
  const branches = await git.listBranches({ fs, dir, remote: 'origin' });
  const tips = branches.map((branch) =>
    git.resolveRef({ fs, dir, ref: `refs/remotes/origin/${branch}` }).catch(() => ''),
  );
  return new Set(await Promise.all(tips));
}

/**
 * The newest commit in the history of a copy's HEAD at which a branch of GitHub has stood; `known` are further ones. What
 * was committed after it is the person's own.
 */
export async function lastFromGitHub(
  dir: string,
  known: readonly (string | null)[] = [],
): Promise<string | null> {
  const states = new Set([
    ...(await downloadedStates(dir)),
    ...(await downloadedTips(dir)),
    ...known,
  ]);
  const head = await (await gitLibrary()).resolveRef({ fs, dir, ref: 'HEAD' }).catch(() => null);
  // The history may reach no further back.
  return newestKnown(dir, head, (commit) => states.has(commit)).catch(() => null);
}
