import type { Chat } from '../cloud/index.ts';

/** The pages that an agent may ask for. */
export const AGENT_PAGES = [
  'hostings',
  'connectors',
  'library',
  'schedules',
  'actions',
  'team',
  'contact',
  'websites',
  'settings',
] as const;
/** The sections of a website's settings that an agent may ask for. */
export const WEBSITE_SECTIONS = [
  'overview',
  'study',
  'connections',
  'repositories',
  'publishing',
  'sharing',
] as const;

/**
 * What an agent's tool asks of the window. The window ignores it when `actorId` is not the person who is
 * signed in there.
 */
export type AppAction = { orgId: string; actorId: string } & (
  | { kind: 'refresh'; siteId?: string }
  | { kind: 'navigate'; page: string }
  | { kind: 'website-settings'; siteId: string; section: string }
  | { kind: 'chat-open'; chat: Pick<Chat, 'id' | 'site_id' | 'title' | 'created_at'> }
  | { kind: 'setup-suggestion'; chatId: string; suggestion: unknown }
  | { kind: 'exploration-start'; runId: string; chatId: string }
);
