import { shellWord } from '../../../shared/shell-word.ts';
import { absentFiles, listCommit } from '../context/index.ts';

interface Waiting {
  /** What a copy has on the website's own branch. */
  revision: string;
  branch: string;
  /** What GitHub has there, and where Git can push to it. */
  newest: string;
  address: string;
}

/** Whoever commits everything commits what the copy shows of Actions, too. */
export const ALSO_BRINGS =
  'That also brings there what Actions have changed and was committed with it, even before anybody has reviewed it.';

/** Brings a copy's own commits to GitHub, in its folder. Git can't push by the way on which the copy came. */
export async function wayToGitHub(
  dir: string,
  { revision, branch, newest, address }: Waiting,
): Promise<string> {
  const { files: here } = await listCommit(dir, revision);
  const { files: there } = await listCommit(dir, newest);
  // New files that Actions have brought here would be in Git's way.
  const come = [...there.keys()].filter((path) => !here.has(path));
  const absent = new Set(absentFiles(dir, come));
  const brought = come.filter((path) => !absent.has(path)).map(shellWord);
  const way = [address, branch].map(shellWord).join(' ');
  return [
    ...(brought.length ? [`git add ${brought.join(' ')}`] : []),
    `git pull --rebase --autostash ${way}`,
    `git push ${way}`,
  ].join(' && ');
}
