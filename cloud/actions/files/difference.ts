import { diffArrays } from 'diff';
import type { Repository } from '../../github/index.ts';
import type { Task } from '../task/tasks.ts';
import { textsOf } from './artifact.ts';

/** Lines that came and went, without empty ones. */
export interface Difference {
  added: string[];
  removed: string[];
}

export function differenceOf(before: string, after: string): Difference {
  const linesOf = (text: string) => text.replaceAll('\r\n', '\n').split('\n');
  const parts = diffArrays(linesOf(before), linesOf(after));
  const linesIn = (kind: 'added' | 'removed') =>
    parts.flatMap((part) => (part[kind] ? part.value.filter((line) => line.trim()) : []));
  return { added: linesIn('added'), removed: linesIn('removed') };
}

/** Whether a text has a change of the wanted one, however much else differs between them. */
export function holds(text: string, wanted: string, { added, removed }: Difference): boolean {
  const apart = differenceOf(wanted, text);
  // A line may stand at another place there, unless the change is that it moves.
  const isMoved = (line: string) =>
    apart.added.includes(line) &&
    apart.removed.includes(line) &&
    !(added.includes(line) && removed.includes(line));
  return (
    !added.some((line) => apart.removed.includes(line) && !isMoved(line)) &&
    !removed.some((line) => apart.added.includes(line) && !isMoved(line))
  );
}

/** The commits by which an Action has changed its files, also those that were taken back since. */
export const commitsOf = ({ delivery, open_changes }: Pick<Task, 'delivery' | 'open_changes'>) =>
  delivery?.changes ?? open_changes ?? [];

/** What an Action has changed in its files, in all of its commits. */
export async function changesOf(
  repository: Repository,
  commits: ReturnType<typeof commitsOf>,
  paths: readonly string[],
): Promise<Map<string, Difference>> {
  const all = new Map<string, Difference>();
  const textsAt = async (commit: string) => {
    const files = (await repository.filesAt(commit)).filter(({ path }) => paths.includes(path));
    return new Map((await textsOf(repository, files)).map(({ path, content }) => [path, content]));
  };
  for (const { from, to } of commits) {
    const [before, after] = [await textsAt(from), await textsAt(to)];
    for (const path of paths) {
      if (before.get(path) === after.get(path)) continue;
      const { added, removed } = differenceOf(before.get(path) ?? '', after.get(path) ?? '');
      const earlier = all.get(path) ?? { added: [], removed: [] };
      all.set(path, {
        added: [...earlier.added, ...added],
        removed: [...earlier.removed, ...removed],
      });
    }
  }
  return all;
}
