import { z } from 'zod';
import { id, request } from './request.ts';

/** What a reply may know and do of its website, for as long as the access is renewed. */
const projectRun = z.object({
  id,
  tools: z.array(z.string()),
  context: z.object({
    website: z.object({
      id,
      name: z.string(),
      url: z.string(),
      status: z.string(),
      kind: z.string().optional(),
      hostingId: id,
      /** How changes reach the website, in words for its agents. */
      delivery: z.record(z.string(), z.string()).optional(),
      /** Stands in the key of the AI session: it must not change from reply to reply. */
      connection: z.object({ sshAvailable: z.boolean() }),
    }),
    websiteWritesAvailable: z.boolean(),
    contextEditingAvailable: z.boolean(),
    /** What it names holds where a document names other branches. */
    repository: z
      .object({ name: z.string(), productionBranch: z.string(), stagingBranch: z.string() })
      .nullable(),
    /** The procedure that a Get started conversation follows. */
    onboarding: z.object({ skill: z.string(), version: z.string() }).nullable(),
  }),
});

/** Whom a reply is for, and what its conversation belongs to besides its website. */
const admission = z.object({
  /** Without it the AI tool keeps no memory between replies. */
  userId: z.string().optional(),
  /** The Action that the conversation discusses. */
  task: z.looseObject({ id: z.string() }).nullable().default(null),
  /** The skill that the conversation drafts; false for none. */
  skillDraft: z
    .unknown()
    .optional()
    .transform((draft) => draft || false),
  /** Copied into the prompt as the service says it. */
  studyWarning: z
    .unknown()
    .optional()
    .transform((warning) => warning ?? null),
  workflowSetup: z
    .object({ id: z.uuid(), state: z.enum(['preparing', 'attention', 'active']) })
    .nullable()
    .catch(null),
});
export type Admission = z.infer<typeof admission>;

/** What commands on the website's server run in. Stands in the key of the AI session, too. */
const serverConnection = z.object({ root: z.string(), php: z.string(), scope: z.string() });

export const runRequests = {
  /** Asked before every reply. */
  admit: request('POST', '/api/workspaces/{org}/chats/{chat}/run-admission', { answer: admission }),
  /** A stopped or failed reply tells how it ended, so that its Actions do not stay in progress. */
  settle: request('POST', '/api/workspaces/{org}/workflow/chats/{chat}/settle', {
    body: z.strictObject({ canceled: z.boolean() }),
  }),
  createProjectRun: request('POST', '/api/workspaces/{org}/chats/{chat}/project-runs', {
    body: z.strictObject({ incidentId: id.optional() }),
    answer: projectRun,
  }),
  /** Refused only when the access is really gone: a refusal ends the work at once. */
  renewProjectRun: request('POST', '/api/workspaces/{org}/project-runs/{run}/renew'),
  /** Ends its commands on the website's server as well. */
  endProjectRun: request('DELETE', '/api/workspaces/{org}/project-runs/{run}'),
  /** Before the first command. */
  openSsh: request('POST', '/api/workspaces/{org}/project-runs/{run}/ssh', {
    answer: serverConnection,
  }),
  /** For a General conversation. Asked again with the same request id, it answers a live access. */
  generalAccess: request('POST', '/api/workspaces/{org}/sites/{site}/general-access', {
    body: z.strictObject({
      sourceChatId: id,
      incidentId: id,
      requestId: id,
      parentRunId: id.optional(),
    }),
    answer: projectRun,
  }),
  /** Nothing when the person has no access to the website's server. */
  terminalAccess: request('POST', '/api/workspaces/{org}/sites/{site}/terminal-access', {
    answer: z.union([
      z.object({ id, connection: serverConnection }),
      z.object({ id: z.null(), connection: z.null() }),
    ]),
  }),
};
