import enActions from './en/actions.ts';
import enChat from './en/chat.ts';
import enCommon from './en/common.ts';
import enConnections from './en/connections.ts';
import enNative from './en/native.ts';
import enOnboarding from './en/onboarding.ts';
import enProblems from './en/problems.ts';
import enSettings from './en/settings.ts';
import enSpoken from './en/spoken.ts';
import enSupport from './en/support.ts';
import enWebsites from './en/websites.ts';
import type { Messages } from './messages.ts';
import ukActions from './uk/actions.ts';
import ukChat from './uk/chat.ts';
import ukCommon from './uk/common.ts';
import ukConnections from './uk/connections.ts';
import ukNative from './uk/native.ts';
import ukOnboarding from './uk/onboarding.ts';
import ukProblems from './uk/problems.ts';
import ukSettings from './uk/settings.ts';
import ukSpoken from './uk/spoken.ts';
import ukSupport from './uk/support.ts';
import ukWebsites from './uk/websites.ts';

export type { Message, Messages } from './messages.ts';

/** The interface languages in the order in which a person chooses among them, each by its own name. */
export const locales = [
  { code: 'en', name: 'English' },
  { code: 'uk', name: 'Українська' },
] as const;

export type Locale = (typeof locales)[number]['code'];

/** Complete: the names of all messages and of their placeholders come from here. */
export const english = {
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

/**
 * Every text of the interface. The order of locales, namespaces and messages is data: where several messages
 * share a text and one is looked up by its wording, the last of them answers.
 */
export const catalogs: Readonly<Record<Locale, Readonly<Record<Namespace, Messages>>>> = {
  en: english,
  uk: {
    native: ukNative,
    actions: ukActions,
    chat: ukChat,
    common: ukCommon,
    connections: ukConnections,
    onboarding: ukOnboarding,
    problems: ukProblems,
    settings: ukSettings,
    spoken: ukSpoken,
    support: ukSupport,
    websites: ukWebsites,
  },
};
