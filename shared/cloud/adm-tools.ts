import { z } from 'zod';
import { stepOutcome } from './hostings.ts';
import { id, request } from './request.ts';
import { asks, newPassword } from './websites.ts';
import { accessToken } from './written.ts';

const hosting = '/api/workspaces/{org}/hosting/{hosting}';

/** Printable, and not the asterisks behind which a page hides it. */
const token = accessToken.regex(/^(?=.*[^*])[!-~]+$/, 'Paste the whole access token.');

/** How a hosting is connected by the API of its ADM Tools account. */
export const admToolsRequests = {
  /** Only a token that ADM Tools accepts is saved; nobody reads it again. */
  saveToken: request('POST', `${hosting}/adm-token`, {
    body: z.strictObject({
      token,
      /** The person means this account, though it is another one than before or another hosting has it. */
      isMeant: z.boolean().optional(),
    }),
    answer: z.discriminatedUnion('connected', [
      z.object({ connected: z.literal(true) }),
      /** Nothing was saved: a person has to say first whether they mean this account. */
      z.object({ connected: z.literal(false), question: z.string() }),
    ]),
  }),
  /** Takes the token away when ADM Tools refuses it. */
  recheck: request('POST', `${hosting}/adm-recheck`, { answer: stepOutcome }),
  connectWebsite: request('POST', `${hosting}/adm-connect-website`, {
    body: z.strictObject({ siteId: id, newPassword }),
    answer: stepOutcome.extend({ asks }),
  }),
};
