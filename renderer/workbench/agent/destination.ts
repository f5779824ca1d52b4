import { z } from 'zod';
import { parsedJson } from '../../../shared/parsed.ts';
import { AGENT_PAGES, WEBSITE_SECTIONS } from '../../../shared/runs/index.ts';

export const isId = (value: unknown): value is string => z.guid().safeParse(value).success;

const place = { orgId: z.guid(), nonce: z.string() };
const destination = z.discriminatedUnion('kind', [
  z.object({ ...place, kind: z.literal('chat-open'), chatId: z.string() }),
  z.object({
    ...place,
    kind: z.literal('website-settings'),
    siteId: z.string(),
    section: z.enum(WEBSITE_SECTIONS),
  }),
  z.object({ ...place, kind: z.literal('navigate'), page: z.enum(AGENT_PAGES) }),
]);
export type AgentDestination = z.infer<typeof destination>;

const key = (userId: string) => `trellane:agent-destination:${userId}`;

/**
 * Where an agent wants to lead the person next. It waits in the window's own storage, and so comes along when
 * the window turns to another workspace or is loaded again.
 */
export const pendingDestination = (userId: string) => sessionStorage.getItem(key(userId));
export const forgetDestination = (userId: string) => sessionStorage.removeItem(key(userId));

/** Keeps the latest wish and answers its text; nothing when the window has no such place. */
export function keepDestination(userId: string, wish: object): string | undefined {
  const wanted = destination.safeParse({ ...wish, nonce: crypto.randomUUID() }).data;
  if (!wanted) return;
  const text = JSON.stringify(wanted);
  sessionStorage.setItem(key(userId), text);
  return text;
}

export const readDestination = (text: string) => destination.safeParse(parsedJson(text)).data;
