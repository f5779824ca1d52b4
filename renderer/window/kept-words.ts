import { openWordsDisk, type WordsDisk } from './words-disk.ts';

const PREFIX = 'trellane:unsent:';

/** What this window has, in the version of this moment. */
const words = new Map<string, string>();
/** What the disk does not have yet, or has no room for: it is kept for as long as the window. */
const unwritten = new Map<string, string>();
let disk: WordsDisk | undefined;

/** Reads what was typed before. The window shows nothing until then, so that no field begins empty. */
export async function readKeptWords() {
  disk = await openWordsDisk().catch(() => undefined);
  for (const [name, text] of disk?.read ?? []) if (!words.has(name)) words.set(name, text);
  // A page that goes may be gone before the database has taken its last words.
  window.addEventListener('pagehide', () => disk?.leave(unwritten));
}

/** The name under which words are kept that nobody has sent or saved yet. They are shown to their person alone. */
export const keptName = (personId: string, place: string) => `${PREFIX}${personId}:${place}`;

export const keptWords = (name: string) => words.get(name) ?? '';

/** Whether any outlast the window. */
export const keepsWords = () => disk !== undefined;

/** Empty ones are forgotten. Answers whether they outlast the window. */
export const keepWords = (name: string, text: string) => keepTogether([[name, text]]);

/** The same for words that move from one name to another: none is ever without them. */
export async function keepTogether(all: readonly (readonly [name: string, text: string])[]) {
  const changes = all.filter(([name, text]) => keptWords(name) !== text);
  for (const [name, text] of changes) {
    if (text) words.set(name, text);
    else words.delete(name);
    unwritten.set(name, text);
  }
  try {
    if (changes.length) await disk?.write(changes);
  } catch {
    return false;
  }
  for (const [name, text] of changes) if (unwritten.get(name) === text) unwritten.delete(name);
  return disk !== undefined;
}

/** Whether a person has written something here that is neither sent nor saved, in any window. */
export async function hasKeptWords(personId: string): Promise<boolean> {
  const own = keptName(personId, '');
  if ([...words.keys()].some((name) => name.startsWith(own))) return true;
  return (await disk?.has(own).catch(() => false)) ?? false;
}

/** All that a person has typed, also in places that nobody has opened since the app was started. */
export async function forgetKeptWords(personId: string) {
  const own = keptName(personId, '');
  for (const known of [words, unwritten])
    for (const name of known.keys()) if (name.startsWith(own)) known.delete(name);
  await disk?.forget(own).catch(() => {});
}
