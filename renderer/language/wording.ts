import { catalogs } from '../../locales/index.ts';
import { pendingSignIn, userErrorMessage } from '../../shared/errors/index.ts';
import { type LabelKey, translate } from '../../shared/texts/index.ts';
import { t } from './store.ts';

/** The message of each text without placeholders, in any language; the last one where several share it. */
const keys = new Map(
  Object.values(catalogs).flatMap((namespaces) =>
    Object.entries(namespaces).flatMap(([namespace, messages]) =>
      Object.entries(messages).flatMap(([name, message]) =>
        typeof message === 'string' && !message.includes('{')
          ? [[message, `${namespace}.${name}` as LabelKey] as const]
          : [],
      ),
    ),
  ),
);

/** Shows a sentence that code or the cloud service writes in English in the current language, if known. */
export function ownedCopy(text: string) {
  const key = keys.get(text);
  return key ? t(key) : text;
}

/** One sentence for the person about any failure, in the current language where it is known. */
export function errorText(failure: unknown) {
  if (failure === '') return '';
  const key = typeof failure === 'string' && keys.get(failure);
  return ownedCopy(userErrorMessage(key ? translate('en', key) : failure));
}

/** Whether a failure says that another sign-in is still running. */
export const hasPendingSignIn = (failure: unknown) => userErrorMessage(failure) === pendingSignIn;
