import { english } from '../../locales/index.ts';
import {
  defaultLocale,
  type Locale,
  loadTexts,
  type MessageKey,
  type MessageValues,
  resolveLocale,
  translate,
} from '../../shared/texts/index.ts';
import { thisComputer } from '../this-computer/index.ts';

let locale: Locale = defaultLocale;
let user: string | null = null;
/** Rises with every choice and every change of user, so that a late failure knows it was overtaken. */
let generation = 0;
const listeners = new Set<() => void>();

export const getLocale = () => locale;

/**
 * A message in the language in force at this moment. A table of labels that is built when a module loads
 * stays English, so it holds keys and reads each label when it is shown.
 */
export const t = <Key extends MessageKey>(key: Key, ...values: MessageValues<Key>) =>
  translate(locale, keyHere(key), ...values);

/**
 * What speaks of a Mac has other words for people without one. Tables of labels have none for a value that only a newer
 * service knows.
 */
function keyHere<Key extends MessageKey>(key: Key | undefined): Key {
  if (!key) return 'common.newerValue' as Key;
  const name = key.slice(key.indexOf('.') + 1);
  const isOther = thisComputer().system !== 'macos' && Object.hasOwn(english.elsewhere, name);
  return isOther ? (`elsewhere.${name}` as Key) : key;
}

/** The listener is told of every change until the returned function is called. */
export function subscribeLanguage(listener: () => void) {
  listeners.add(listener);
  return () => {
    listeners.delete(listener);
  };
}

function publish(next: Locale) {
  locale = next;
  document.documentElement.lang = next;
  for (const listener of listeners) listener();
}

/**
 * Puts a person's language in force, English when nobody is signed in. For the person already in force it
 * does nothing: a repeated session check must not undo what they chose since.
 */
export function applyLanguage(id: string | null, next: Locale = defaultLocale) {
  if (id !== null && id === user) return;
  if (id !== user) generation += 1;
  user = id;
  publish(id ? next : defaultLocale);
}

/** The language that a person has saved, with its texts. A failed bridge request is passed on. */
export async function readLanguage(id: string | null): Promise<Locale> {
  const saved = await savedLanguage(id);
  await loadTexts(saved);
  return saved;
}

async function savedLanguage(id: string | null): Promise<Locale> {
  if (!id) return defaultLocale;
  if (window.trellane) {
    const saved = await window.trellane.interfaceLanguage();
    return saved.userId === id ? resolveLocale(saved.locale) : defaultLocale;
  }
  try {
    return resolveLocale(localStorage.getItem(storageKey(id)));
  } catch {
    return defaultLocale;
  }
}

/**
 * Shows the language at once and saves it for the signed-in person. A failed save returns to the language
 * before, unless a newer choice or another person came in between, and is passed on.
 */
export async function saveLanguage(next: Locale) {
  if (!user) throw new Error('Sign in before changing language.');
  const actor = user;
  const previous = locale;
  generation += 1;
  const choice = generation;
  // Without texts to wait for, the choice shows at once.
  const loading = loadTexts(next);
  if (loading) await loading;
  if (generation !== choice || user !== actor) return;
  publish(next);
  try {
    if (window.trellane) await window.trellane.interfaceLanguage(next);
    else localStorage.setItem(storageKey(actor), next);
  } catch (error) {
    if (generation === choice && user === actor) publish(previous);
    throw error;
  }
}

const storageKey = (id: string) => `trellane-interface-language:${id}`;
