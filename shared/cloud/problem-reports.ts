import { z } from 'zod';
import { holdsCredential } from '../credentials.ts';
import { id, request } from './request.ts';

/** A few plain lines, which the person reads before they send them. */
const evidence = (longest: number) =>
  z
    .string()
    .trim()
    .min(1)
    .max(longest)
    .refine((text) => text.split('\n').length <= 4, 'At most four lines.')
    .refine((text) => !holdsCredential(text), 'No passwords, keys or tokens.');

/** What an agent tells of a failure of the app, in words that the service knows. */
export const problemDetails = z.strictObject({
  operation: z.enum([
    'account',
    'workspace',
    'hosting',
    'website',
    'chat',
    'task',
    'skill',
    'connector',
    'other',
  ]),
  failure: z.enum([
    'unavailable',
    'access-denied',
    'timeout',
    'network',
    'invalid-state',
    'unexpected',
  ]),
  recovery: z
    .array(
      z.enum([
        'checked-current-state',
        'retried-safe-read',
        'checked-configuration',
        'recovery-unavailable',
        'write-status-uncertain',
      ]),
    )
    .min(1)
    .max(5)
    .transform((codes) => [...new Set(codes)]),
  evidence: z
    .strictObject({ observed: evidence(600), expected: evidence(300), error: evidence(600) })
    .partial()
    .transform((given) => (Object.keys(given).length ? given : undefined))
    .optional(),
  discoveryId: z.guid().optional(),
});
export type ProblemDetails = z.output<typeof problemDetails>;

const problemReport = z.object({
  id,
  chatId: id,
  /** What went wrong, in one paragraph. */
  impact: z.string(),
  evidence: z
    .object({ observed: z.string(), expected: z.string(), error: z.string() })
    .partial()
    .optional(),
  /** Of the content: what the person has read is what they send. */
  version: z.string(),
  delivery: z.string().optional(),
  reference: z.string().optional(),
  accepted: z.boolean().optional(),
  dismissed: z.boolean().optional(),
});
export type ProblemReport = z.infer<typeof problemReport>;

export const problemReportRequests = {
  list: request('GET', '/api/support/chats/{chat}/reports', {
    answer: z.object({ reports: z.array(problemReport) }),
  }),
  /** Sends nothing to anybody. The same details for the same message are one draft. */
  prepare: request('POST', '/api/support/chats/{chat}/reports', {
    body: z.strictObject({ incidentId: id, details: problemDetails }),
    answer: z.object({ report: problemReport }),
  }),
  /** Sent again, it answers the first reference. */
  send: request('POST', '/api/support/chats/{chat}/reports/{report}/send', {
    body: z.strictObject({ version: z.string(), diagnostics: z.unknown() }),
    answer: z.union([
      z.object({ status: z.literal('sent'), reference: z.string() }),
      z.object({ status: z.literal('pending') }),
    ]),
  }),
  dismiss: request('POST', '/api/support/chats/{chat}/reports/{report}/dismiss'),
};
