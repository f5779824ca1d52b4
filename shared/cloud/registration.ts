import { z } from 'zod';
import { SCHEME } from '../product.ts';
import { id, request } from './request.ts';

/** Carries a person from the browser into the same workspace, and website, of the desktop app. */
const handoff = z.object({
  id,
  workspaceId: id,
  siteId: id.optional(),
  acknowledged: z.boolean(),
});
export type RegistrationHandoff = z.infer<typeof handoff>;

/** The link that brings its person into the desktop app. */
export const handoffLink = (id: string) => `${SCHEME}:/onboarding#intent=${id}`;

export const registrationRequests = {
  options: request('GET', '/api/registration/options', {
    answer: z.object({ enabled: z.boolean() }),
  }),
  /** Where the set-up of the signed-in person's account leads, and whether they have followed the mail's link. */
  state: request('GET', '/api/registration/state', {
    answer: z.object({ workspaceId: id, emailVerified: z.boolean() }),
  }),
  makeHandoff: request('POST', '/api/registration/handoffs', {
    body: z.strictObject({ workspaceId: id, siteId: id.optional() }),
    answer: z.object({ id }),
  }),
  /** Only for the account that made it. */
  handoff: request('GET', '/api/registration/handoffs/{handoff}', { answer: handoff }),
  acknowledgeHandoff: request('POST', '/api/registration/handoffs/{handoff}/acknowledge'),
};
