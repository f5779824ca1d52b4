import { catalogs, english } from '../../locales/index.ts';
import { pendingSignIn, userErrorMessage } from '../../shared/errors/index.ts';
import { type LabelKey, type MessageKey, translate } from '../../shared/texts/index.ts';
import { ofAllTexts } from './of-all-texts.ts';
import { t } from './store.ts';

/** The message of each text without placeholders, in any language; the last one where several share it. */
const keys = ofAllTexts(
  () =>
    new Map(
      Object.values(catalogs).flatMap((namespaces) =>
        Object.entries(namespaces).flatMap(([namespace, messages]) =>
          Object.entries(messages).flatMap(([name, message]) =>
            typeof message === 'string' && !message.includes('{')
              ? [[message, `${namespace}.${name}` as LabelKey] as const]
              : [],
          ),
        ),
      ),
    ),
);

/** The sentences of the main process and the cloud service that name something, such as a website. */
const sentences = (['spoken', 'problems'] as const).flatMap((namespace) =>
  Object.entries<string>(english[namespace])
    .filter(([, message]) => message.includes('{'))
    .map(([name, message]) => {
      const [before = '', value = '', after = ''] = message.split(/[{}]/);
      return { key: `${namespace}.${name}` as MessageKey, before, value, after };
    }),
);

/** Elsewhere a blank tells that it is another sentence, which only begins alike. */
const MAY_HOLD_BLANKS = new Set(['name', 'names', 'folder', 'path', 'files']);
/** One word, and perhaps a note on it. */
const WORD = /^\S+(?: \([^()]+\))?$/;

/** Shows what code or the cloud service writes in English in the current language, if known. */
export function ownedCopy(text: string): string {
  const known = translated(text);
  const parts = text.split(/(?<=\.) (?=[A-Z])/);
  if (known !== undefined || parts.length === 1) return known ?? text;
  // Put together from sentences that are known one by one.
  const told = parts.map(translated);
  return told.every((sentence) => sentence !== undefined) ? told.join(' ') : text;
}

function translated(text: string): string | undefined {
  const key = keys().get(text);
  if (key) return t(key);
  for (const { key, before, value, after } of sentences) {
    if (!text.startsWith(before) || !text.endsWith(after)) continue;
    const named = text.slice(before.length, text.length - after.length);
    if (WORD.test(named) || (named && MAY_HOLD_BLANKS.has(value)))
      return translateNamed(key, { [value]: value === 'files' ? withReasons(named) : named });
  }
  return undefined;
}

/** Each file stands with what is wrong with it. */
const withReasons = (files: string) =>
  files
    .split('; ')
    .map((file) => file.replace(/(?<=: |^)[^:]+$/, ownedCopy))
    .join('; ');

const translateNamed = t as (key: MessageKey, values: Record<string, string>) => string;

/** One sentence for the person about any failure, in the current language where it is known. */
export function errorText(failure: unknown) {
  if (failure === '') return '';
  const key = typeof failure === 'string' && keys().get(failure);
  return ownedCopy(userErrorMessage(key ? translate('en', key) : failure));
}

/** Whether a failure says that another sign-in is still running. */
export const hasPendingSignIn = (failure: unknown) => userErrorMessage(failure) === pendingSignIn;
