import { git } from './git.ts';

/** What two states make together. */
export interface Joined {
  tree: string;
  /** The files in which both have changed the same lines. Then the tree is no state to keep. */
  conflicts: string[];
}

export interface Merge {
  /** Commits, or what they hold. */
  ours: string;
  theirs: string;
  /** What both began with; without it the point where their histories part. */
  base?: string;
}

/** Of two commits that have nothing in common. */
const OF_OTHERS = '--allow-unrelated-histories';

/** Joins states of a repository's files in its folder alone: no branch moves. */
export async function join(folder: string, { ours, theirs, base }: Merge): Promise<Joined> {
  // Git finds the beginning by the history alone, so the states are given one.
  const begun = base === undefined ? undefined : await bare(folder, base);
  const sides = begun
    ? await Promise.all([ours, theirs].map((side) => bare(folder, side, begun)))
    : [ours, theirs];
  const order = ['merge-tree', '--write-tree', '--no-messages', '-z', OF_OTHERS];
  const output = await git(folder, ...order, ...sides).catch((error) => {
    // It ends with 1 when there are conflicts.
    if (error.code !== 1 || !error.stdout) throw error;
    return error.stdout as string;
  });
  const [tree = '', ...entries] = output.split('\0').filter(Boolean);
  const stages = new Map<string, string>();
  for (const entry of entries) {
    const [, stage = '', path = ''] = /^\d+ \w+ (\d)\t(.*)$/s.exec(entry) ?? [];
    stages.set(path, (stages.get(path) ?? '') + stage);
  }
  const conflicts: string[] = [];
  for (const [path, held] of stages) {
    const side = held === '12' ? ours : held === '13' && theirs;
    if (!side || !(await isAdded(folder, path, { side, sides, begun }))) conflicts.push(path);
  }
  return { tree, conflicts };
}

interface Sides {
  /** The one that has the file. */
  side: string;
  sides: readonly string[];
  begun: string | undefined;
}

/**
 * Whether only one side has this file, and has made it. Git takes it for a renamed one where both have removed another file
 * that was like it, and tells of a conflict.
 */
async function isAdded(folder: string, path: string, { side, sides, begun }: Sides) {
  const base = begun ?? (await git(folder, 'merge-base', ...sides)).trim();
  const standsIn = async (state: string) =>
    (await git(folder, 'ls-tree', '--full-tree', '--name-only', '-z', state, '--', path)) !== '';
  return (await standsIn(side)) && !(await standsIn(base));
}

const bare = (folder: string, state: string, parent?: string) =>
  recordTree(folder, {
    tree: state,
    parents: parent ? [parent] : [],
    message: 'A state',
    name: { name: 'Trellane', email: 'trellane' },
  });

interface Recorded {
  /** Or a commit that holds it. */
  tree: string;
  parents: readonly string[];
  message: string;
  name: { name: string; email: string };
}

/** Makes a commit that no branch holds yet. */
export async function recordTree(
  folder: string,
  { tree, parents, message, name }: Recorded,
): Promise<string> {
  const who = ['-c', `user.name=${name.name}`, '-c', `user.email=${name.email}`];
  const from = parents.flatMap((parent) => ['-p', parent]);
  return (
    await git(folder, ...who, 'commit-tree', `${tree}^{tree}`, ...from, '-m', message)
  ).trim();
}
