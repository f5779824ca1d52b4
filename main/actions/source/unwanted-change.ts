import { changesOf, joinAround, type LineChange, withChanges } from '../../../shared/join-texts.ts';
import { committedText, isGitAtWork, ownCommits } from '../../repositories/website-source/index.ts';
import { type Change, changeFile, plain, type Text } from './persons-copy.ts';

interface Left {
  /** As editors and Git name a place: a line of the copy ("style.css:3"), or the file of a commit ("main:style.css"). */
  places: { path: string; name: string }[];
  /** What can go once the changes above it have. */
  below: Change;
}

/**
 * Takes a change that nobody wants any more out of the person's working copy, each part of it by itself. What they have
 * written in the same lines stays, and so does all that they have committed. Others may have changed these lines after it:
 * they are `above`. Answers what is left, and nothing where it could not begin, as Git is at work there.
 */
export async function takeOutUnwanted(
  root: string,
  change: Change,
  above: readonly Change[] = [],
): Promise<Left | undefined> {
  if (await isGitAtWork(root)) return undefined;
  const left: Left = { places: [], below: {} };
  for (const [path, file] of Object.entries(change)) {
    const lines = plain(file.after).split('\n');
    /** As if it had changed no more than this. */
    const only = (steps: readonly LineChange[]) => ({
      ...file,
      before: file.before && withChanges(lines, steps),
    });
    const committed = without(await committedText(root, path), file).gone;
    const uncommitted = butFor(stepsBack(file), committed);
    if (!uncommitted.length) continue;
    const end = await changeFile(root, path, (own) => without(own, only(uncommitted)));
    // Somebody writes in it all the time, or no text can stand there now.
    if (!end) left.below[path] = only(uncommitted);
    if (!end?.mixed.length) continue;
    const text = end.text ?? '';
    const bare = above.reduce(
      (now, { [path]: other }) => (other && without(now, other).text) ?? now,
      text,
    );
    const stay = without(bare, only(end.mixed)).mixed;
    const later = butFor(end.mixed, stay);
    if (later.length) left.below[path] = only(later);
    for (const { from } of stay)
      left.places.push({ path, name: `${path}:${lineOf(from, lines, text)}` });
  }
  // Comes last: somebody may have committed it meanwhile.
  for (const [name, commit] of await ownCommits(root))
    for (const [path, file] of Object.entries(change))
      if (without(await committedText(root, path, commit), file).gone.length)
        left.places.push({ path, name: `${name}:${path}` });
  return left;
}

const butFor = (steps: readonly LineChange[], others: readonly LineChange[]) =>
  steps.filter(({ from }) => !others.some((other) => other.from === from));

/** What makes the lines from before out of the changed text. */
function stepsBack({ before, after }: Change[string]): readonly LineChange[] {
  const [former, lines] = [plain(before) ?? '', plain(after).split('\n')];
  const whole = { from: 0, to: lines.length, lines: former.split('\n') };
  return changesOf(lines, former) ?? [whole];
}

interface Without {
  text: Text;
  gone: readonly LineChange[];
  /** Somebody has changed the same lines. */
  mixed: readonly LineChange[];
}

function without(own: Text, file: Change[string]): Without {
  const [text, former] = [plain(own), plain(file.before) ?? ''];
  if (text === null || text === former) return { text: own, gone: [], mixed: [] };
  const texts = { first: former, second: text, prose: true, whole: true };
  const joined = joinAround(plain(file.after), texts);
  if (!joined) return { text, gone: [], mixed: stepsBack(file) };
  const isGone = file.before === null && joined.text === '';
  return { text: isGone ? null : joined.text, gone: joined.made, mixed: joined.left };
}

/** Where a line of the changed text stands by now, as people count. */
function lineOf(at: number, lines: string[], text: string): number {
  const since = (changesOf(lines, plain(text)) ?? []).filter(({ to }) => to <= at);
  return since.reduce((line, { from, to, lines: own }) => line + own.length - (to - from), at + 1);
}
