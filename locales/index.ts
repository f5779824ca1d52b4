import enActions from './en/actions.ts';
import enChat from './en/chat.ts';
import enCommon from './en/common.ts';
import enConnections from './en/connections.ts';
import enElsewhere from './en/elsewhere.ts';
import enNative from './en/native.ts';
import enOnboarding from './en/onboarding.ts';
import enProblems from './en/problems.ts';
import enSettings from './en/settings.ts';
import enSpoken from './en/spoken.ts';
import enSupport from './en/support.ts';
import enWebsites from './en/websites.ts';
import type { Messages } from './messages.ts';

export type { Message, Messages } from './messages.ts';

/** The interface languages in the order in which a person chooses among them, each by its own name. */
export const locales = [
  { code: 'en', name: 'English' },
  { code: 'uk', name: 'Українська' },
] as const;

export type Locale = (typeof locales)[number]['code'];

/** Complete: the names of all messages and of their placeholders come from here. */
export const english = {
  elsewhere: enElsewhere,
  native: enNative,
  actions: enActions,
  chat: enChat,
  common: enCommon,
  connections: enConnections,
  onboarding: enOnboarding,
  problems: enProblems,
  settings: enSettings,
  spoken: enSpoken,
  support: enSupport,
  websites: enWebsites,
};

export type Namespace = keyof typeof english;

export type Catalog = Readonly<Record<Namespace, Messages>>;

/**
 * Every text of the interface, in the languages that are loaded: a window takes English alone along. The order of locales,
 * namespaces and messages is data: where several messages share a text and one is looked up by its wording, the last of
 * them answers.
 */
export const catalogs: { readonly en: Catalog; uk?: Catalog } = { en: english };

/** Completes at once for a language that is here already. */
export function loadTexts(locale: Locale): Promise<void> | undefined {
  if (catalogs[locale]) return undefined;
  return import('./uk/index.ts').then(({ ukrainian }) => {
    catalogs.uk = ukrainian;
  });
}
