import { readFile } from 'node:fs/promises';
import {
  defaultLocale,
  isLocale,
  type Locale,
  resolveLocale,
} from '../../../shared/texts/index.ts';
import { atomicFile, exclusiveQueue } from '../../base/files/index.ts';

export { menuNames } from './menu-names.ts';

/** The interface language that each person has chosen on this computer. */
export class InterfaceLanguages {
  readonly #file: string;
  readonly #inOrder = exclusiveQueue();
  #users = new Map<string, Locale>();
  #readFailure: unknown;

  constructor(file: string) {
    this.#file = file;
  }

  /** Never fails. After a file that could not be read, everybody reads English and nobody can save. */
  async load() {
    const text = await readFile(this.#file, 'utf8').catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'ENOENT') this.#readFailure = error;
      return '{}';
    });
    this.#users = readUsers(text);
  }

  get(user: string | null | undefined): Locale {
    return (user && this.#users.get(user)) || defaultLocale;
  }

  /** Answers the language once it is on the disk; saves run one after another. */
  async save(user: string | null | undefined, locale: unknown): Promise<Locale> {
    if (!user || !isLocale(locale)) throw new Error('Invalid interface language.');
    return this.#inOrder(async () => {
      if (this.#readFailure) throw this.#readFailure;
      const users = new Map(this.#users).set(user, locale);
      await atomicFile(this.#file, `${JSON.stringify(Object.fromEntries(users))}\n`);
      this.#users = users;
      return locale;
    });
  }
}

function readUsers(text: string): Map<string, Locale> {
  try {
    const users: unknown = JSON.parse(text);
    if (typeof users !== 'object' || !users || Array.isArray(users)) return new Map();
    return new Map(Object.entries(users).map(([user, locale]) => [user, resolveLocale(locale)]));
  } catch {
    return new Map();
  }
}

/** Answers the window: without a language it reads the person's choice, with one it saves it. */
export const createInterfaceLanguageRequest =
  (options: {
    /** Nothing until start-up has loaded the store. */
    languages: () => InterfaceLanguages | undefined;
    /** The confirmed person, while a session cookie exists and no sign-out runs. */
    actor: () => string | undefined;
  }) =>
  async (locale: unknown): Promise<{ userId: string | null; locale: Locale }> => {
    const languages = options.languages();
    if (!languages) throw new Error('Language preferences are not ready.');
    const userId = options.actor() ?? null;
    if (locale === undefined) return { userId, locale: languages.get(userId) };
    if (!userId) throw new Error('Sign in before changing language.');
    return { userId, locale: await languages.save(userId, locale) };
  };
