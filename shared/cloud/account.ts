import { z } from 'zod';
import { request } from './request.ts';

export const user = z.object({ id: z.string(), email: z.string(), name: z.string() });
export type User = z.infer<typeof user>;

export const releaseRing = z.enum(['team', 'clients', 'stable']);

const consent = z.object({ consent: z.boolean().nullable() });
const gitHubConnection = z.object({
  connected: z.boolean(),
  login: z.string(),
  /** Where the person says which repositories Trellane may use. */
  accessPage: z.url().optional(),
  /** Where GitHub is. A service without a GitHub App has none, and keeps the repositories itself. */
  gitHub: z.url().nullable(),
});
export type GitHubConnection = z.infer<typeof gitHubConnection>;

export const accountRequests = {
  /** Signed out is the answer null, never a 401. */
  me: request('GET', '/api/me', { answer: z.object({ user: user.nullable() }) }),
  learningConsent: request('GET', '/api/me/learning-consent', { answer: consent }),
  saveLearningConsent: request('PUT', '/api/me/learning-consent', {
    body: z.strictObject({
      consent: z.boolean(),
      source: z.enum(['registration', 'settings']),
    }),
    answer: consent,
  }),
  gitHubConnection: request('GET', '/api/account/github/connection', { answer: gitHubConnection }),
  /** Answers the page at which the person lets the service use their GitHub account. */
  connectGitHub: request('POST', '/api/account/github/connect', {
    answer: z.object({ url: z.string() }),
  }),
  updateRing: request('GET', '/api/updates/ring', { answer: z.object({ ring: releaseRing }) }),
};
