import { catalogs, type Locale, type Message, type Namespace } from '../../locales/index.ts';
import type { MessageKey, MessageValues } from './message-key.ts';

const pluralRules = {
  en: new Intl.PluralRules('en'),
  uk: new Intl.PluralRules('uk'),
} satisfies Record<Locale, Intl.PluralRules>;

/**
 * The text of a message in a language, with its values put in. A plural message takes the form for
 * `values.count`. What the language lacks is taken from English.
 */
export function translate<Key extends MessageKey>(
  locale: Locale,
  key: Key,
  ...[values]: MessageValues<Key>
): string {
  const given: Readonly<Record<string, unknown>> = values ?? {};
  const source = findMessage('en', key);
  const message = findMessage(locale, key) ?? source;
  if (!message) throw new Error(`Unknown interface message: ${key}`);

  const category = pluralRules[locale].select(Number(given.count));
  const text = formOf(message, category) ?? formOf(source, 'other') ?? '';
  // A function, because a replacement text would have its own "$&" expanded.
  return text.replace(/\{(\w+)\}/g, (_placeholder, name: string) => {
    if (!Object.hasOwn(given, name)) throw new Error(`Missing ${name} for ${key}`);
    return String(given[name]);
  });
}

function findMessage(locale: Locale, key: string): Message | undefined {
  const [namespace = '', name = ''] = key.split('.');
  const catalog = catalogs[locale];
  const messages = catalog && ownValue(catalog, namespace as Namespace);
  return messages && ownValue(messages, name);
}

/** A plain read would find "constructor" in every record. */
const ownValue = <Values extends object, Name extends keyof Values>(values: Values, name: Name) =>
  Object.hasOwn(values, name) ? values[name] : undefined;

const formOf = (message: Message | undefined, category: Intl.LDMLPluralRule) =>
  typeof message === 'object' ? (message[category] ?? message.other) : message;
