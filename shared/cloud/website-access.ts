import { z } from 'zod';
import { permissionQuestion } from './app-operations.ts';
import { id, request } from './request.ts';

/** What a piece of work may know and do of its website, for as long as the access is renewed. */
const websiteAccess = z.object({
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

/** What commands on the website's server run in. Stands in the key of the AI session, too. */
const serverConnection = z.object({ root: z.string(), php: z.string(), scope: z.string() });

/** By which an agent's commands can name the websites of a server, and what is asked before they do. */
const surroundings = z.object({
  /** Commands run now by the website's own login, which reaches no other one. */
  isAlone: z.boolean().optional(),
  home: z.string(),
  begins: z.array(z.string()),
  aliases: z.string(),
  websites: z.array(
    z.object({
      /** Of what was only found there, too. */
      id: z.string(),
      address: z.string(),
      folders: z.array(z.string()),
      /** Nobody has confirmed yet that it lies there. */
      isUnsure: z.boolean().optional(),
      question: permissionQuestion.optional(),
    }),
  ),
});

export const websiteAccessRequests = {
  open: request('POST', '/api/workspaces/{org}/chats/{chat}/project-runs', {
    body: z.strictObject({
      incidentId: id,
      /** Of the app that answers. */
      startId: id.optional(),
    }),
    answer: websiteAccess,
  }),
  /** Refused only when the access is really gone: a refusal ends the work at once. */
  renew: request('POST', '/api/workspaces/{org}/project-runs/{run}/renew'),
  /** Ends its commands on the website's server as well. */
  end: request('DELETE', '/api/workspaces/{org}/project-runs/{run}'),
  /** The app that held it has ended without a word. A command that still runs keeps it until it ends. */
  leave: request('POST', '/api/workspaces/{org}/project-runs/{run}/leave', {
    answer: z.object({ ended: z.boolean() }),
  }),
  /** Before the first command. */
  openSsh: request('POST', '/api/workspaces/{org}/project-runs/{run}/ssh', {
    answer: serverConnection,
  }),
  surroundings: request('GET', '/api/workspaces/{org}/project-runs/{run}/surroundings', {
    answer: surroundings,
  }),
  /** For a General conversation. Asked again with the same request id, it answers a live access. */
  generalAccess: request('POST', '/api/workspaces/{org}/sites/{site}/general-access', {
    body: z.strictObject({
      sourceChatId: id,
      incidentId: id,
      requestId: id,
      parentRunId: id.optional(),
    }),
    answer: websiteAccess,
  }),
  /** Nothing when the person has no access to the website's server. */
  terminalAccess: request('POST', '/api/workspaces/{org}/sites/{site}/terminal-access', {
    answer: z.union([
      z.object({ id, connection: serverConnection }),
      z.object({ id: z.null(), connection: z.null() }),
    ]),
  }),
};
