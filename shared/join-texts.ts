import { diffArrays } from 'diff';

/** A text with more changed lines was written anew, and to compare it would take long. */
const MOST_CHANGED_LINES = 2000;

/** Other lines take the place of those from `from` up to `to` of the common text; where both are one, they are added. */
interface Change {
  from: number;
  to: number;
  lines: readonly string[];
}

/**
 * Joins two texts that were made from a common one, line by line; nothing where both changed the same lines. In `prose`
 * each line stands for itself: it may change right beside another one, and what both added at one place follows one
 * another there. With `whole` none of that is left out where both begin or end alike, as rules of a stylesheet do.
 */
export function joinTexts(
  common: string,
  {
    first,
    second,
    prose,
    whole = false,
  }: { first: string; second: string; prose: boolean; whole?: boolean },
): string | undefined {
  const lines = common.split('\n');
  const earlier = changesOf(lines, first);
  const later = changesOf(lines, second);
  if (!earlier || !later) return undefined;

  const all = [...earlier];
  for (const change of later) {
    const place = earlier.findIndex(({ from, to }) => from === change.from && to === change.to);
    const there = earlier[place];
    if (there && there.lines.join('\n') === change.lines.join('\n')) continue;
    if (earlier.some((other) => isInTheWay(change, other, prose))) return undefined;
    const follow = whole ? wholeAfterTheOther : oneAfterTheOther;
    if (there) all[place] = { ...there, lines: follow(there.lines, change.lines) };
    else all.push(change);
  }
  all.sort((one, other) => one.from - other.from || one.to - other.to);

  const joined: string[] = [];
  let at = 0;
  for (const change of all) {
    joined.push(...lines.slice(at, change.from), ...change.lines);
    at = change.to;
  }
  return [...joined, ...lines.slice(at)].join('\n');
}

function changesOf(common: string[], text: string): Change[] | undefined {
  const parts = diffArrays(common, text.split('\n'), { maxEditLength: MOST_CHANGED_LINES });
  if (!parts) return undefined;
  const changes: Change[] = [];
  let at = 0;
  let isUnchanged = true;
  for (const { added, removed, value } of parts) {
    const from = at;
    if (!added) at += value.length;
    if (added || removed) {
      const before = isUnchanged ? { from, lines: [] } : changes.pop();
      const lines = [...(before?.lines ?? []), ...(added ? value : [])];
      changes.push({ from: before?.from ?? from, to: at, lines });
    }
    isUnchanged = !added && !removed;
  }
  return changes;
}

const isInTheWay = (one: Change, other: Change, prose: boolean) =>
  prose ? one.from < other.to && other.from < one.to : one.from <= other.to && other.from <= one.to;

/** Both may have begun with the same heading, or ended with an empty line: that stands there once. */
function oneAfterTheOther(first: readonly string[], second: readonly string[]): string[] {
  const shorter = Math.min(first.length, second.length);
  let start = 0;
  while (start < shorter && first[start] === second[start]) start++;
  let end = 0;
  while (end < shorter - start && first.at(-1 - end) === second.at(-1 - end)) end++;
  return [...first.slice(0, first.length - end), ...second.slice(start)];
}

/** What one of them has taken over from the other stands there once. */
function wholeAfterTheOther(first: readonly string[], second: readonly string[]): string[] {
  const joined = oneAfterTheOther(first, second);
  const isTakenOver = joined.length === Math.max(first.length, second.length);
  return isTakenOver ? joined : [...first, ...second];
}
