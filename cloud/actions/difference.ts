import { diffArrays } from 'diff';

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
