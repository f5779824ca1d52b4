import { diffArrays } from 'diff';

/** A text with more changed lines was written anew, and to compare it would take long. */
const MOST_CHANGED_LINES = 2000;

/** Other lines take the place of those from `from` up to `to` of the common text; where both are one, they are added. */
export interface LineChange {
  from: number;
  to: number;
  lines: readonly string[];
}

interface Texts {
  first: string;
  second: string;
  prose: boolean;
  whole?: boolean;
}

/**
 * Joins two texts that were made from a common one, line by line; nothing where both changed the same lines. In `prose`
 * each line stands for itself: it may change right beside another one, and what both added at one place follows one
 * another there. With `whole` none of that is left out where both begin or end alike, as rules of a stylesheet do.
 */
export function joinTexts(common: string, texts: Texts): string | undefined {
  const joined = joinAround(common, texts);
  return joined?.left.length ? undefined : joined?.text;
}

interface Joined {
  text: string;
  /** What the first has changed, and the second has not. */
  made: LineChange[];
  /** What the first has changed in lines that the second has changed otherwise. */
  left: LineChange[];
}

/** The same, where the second text’s lines stay as they are if both have changed them; nothing where too much differs. */
export function joinAround(
  common: string,
  { first, second, prose, whole = false }: Texts,
): Joined | undefined {
  const lines = common.split('\n');
  const earlier = changesOf(lines, first);
  const later = changesOf(lines, second);
  if (!earlier || !later) return undefined;

  const isIn = (changes: readonly LineChange[], one: LineChange) =>
    changes.some((other) => isSamePlace(one, other) && isSameText(one, other));
  const known = earlier.filter((change) => isIn(later, change));
  const open = earlier.filter((change) => !known.includes(change));
  const left = open.filter((one) => later.some((other) => isInTheWay(one, other, prose)));
  const made = open.filter((change) => !left.includes(change));
  const follow = whole ? wholeAfterTheOther : oneAfterTheOther;
  const all = [...made];
  for (const change of later) {
    const place = made.findIndex((other) => isSamePlace(change, other));
    const there = made[place];
    if (there) all[place] = { ...there, lines: follow(there.lines, change.lines) };
    else all.push(change);
  }
  all.sort((one, other) => one.from - other.from || one.to - other.to);
  return { text: withChanges(lines, all), made, left };
}

const isSamePlace = (one: LineChange, other: LineChange) =>
  one.from === other.from && one.to === other.to;
const isSameText = (one: LineChange, other: LineChange) =>
  one.lines.join('\n') === other.lines.join('\n');

/** Makes changes, which come in their order. */
export function withChanges(lines: readonly string[], changes: readonly LineChange[]): string {
  const parts: (readonly string[])[] = [];
  let at = 0;
  for (const change of changes) {
    parts.push(lines.slice(at, change.from), change.lines);
    at = change.to;
  }
  return [...parts, lines.slice(at)].flat().join('\n');
}

/** What makes the other text of these lines; nothing where too much differs. */
export function changesOf(common: string[], text: string): LineChange[] | undefined {
  const parts = diffArrays(common, text.split('\n'), { maxEditLength: MOST_CHANGED_LINES });
  if (!parts) return undefined;
  const changes: LineChange[] = [];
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

const isInTheWay = (one: LineChange, other: LineChange, prose: boolean) =>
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
