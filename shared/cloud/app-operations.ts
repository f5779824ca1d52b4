import { z } from 'zod';
import { id, request } from './request.ts';
import { repositoryName } from './website-source.ts';

/**
 * What the person is asked before an agent goes on elsewhere than in its own conversation. A refusal with the code
 * `ASK_FIRST` brings these, and the same request passes with the ids of those that they allowed as `permitted`.
 */
export const permissionQuestion = z.object({
  id: z.string().max(10_000),
  /**
   * Work on another server, or by the access that opens the whole one of `live`; on another website of the same one; what
   * agents are to do on another website; another way to sign in to a website, or to the whole server of `live`; a website that
   * becomes the staging website of `live`; or a repository that `live` would use.
   */
  kind: z.enum(['server', 'website', 'orders', 'login', 'staging', 'repository']),
  name: z.string(),
  live: z.string().optional(),
  /** The websites whose code the repository holds already. One that the person doesn't see has no name. */
  holds: z.array(z.string()).optional(),
  /** The repository that `live` has so far, and would lose. */
  replaces: z.string().optional(),
});
export type PermissionQuestion = z.infer<typeof permissionQuestion>;
export const ASK_FIRST = 'ask_first';
/** Only the app fills it in, from what the person has answered. */
export const permitted = z.array(permissionQuestion.shape.id).max(5000).default([]);

/** What an agent has the app do for the person, beside the tools that have a name of their own. */
export const appOperationRequests = {
  /** Each with the schema of what the agent sends: its target and its data. */
  list: request('GET', '/api/app-operations', {
    answer: z.object({
      operations: z.array(
        z.object({
          name: z.string(),
          description: z.string(),
          input: z.record(z.string(), z.json()),
        }),
      ),
    }),
  }),
  /** The same request id with the same body answers what came of it, and does nothing twice. */
  run: request('POST', '/api/workspaces/{org}/app-operations', {
    body: z.strictObject({
      requestId: z.guid(),
      operation: z.string().max(80),
      siteId: id.optional(),
      resourceId: id.optional(),
      memberId: z.string().min(1).max(128).optional(),
      data: z.record(z.string(), z.unknown()),
      sourceChatId: id,
      /** The person's message that the agent answers. */
      incidentId: id,
      permitted,
    }),
    answer: z.object({
      state: z.enum(['succeeded', 'running', 'failed', 'unknown']),
      result: z.unknown(),
      error: z.string().optional(),
      /** Read by the agent, which may have meant to do it once more. */
      note: z.string().optional(),
    }),
  }),
  /** For what an agent does by other requests, which don't know of its conversation. */
  admit: request('POST', '/api/workspaces/{org}/app-operations/admission', {
    body: z.strictObject({
      sourceChatId: id,
      incidentId: id,
      /** Agents would work there, or go by something else. */
      siteId: id.optional(),
      /** The conversation itself would work on its server. */
      attachedSiteId: id.optional(),
      hostingId: id.optional(),
      /** It would become the staging website of the named one. */
      stagingSiteId: id.optional(),
      /** The website would get this one. */
      repository: repositoryName.optional(),
      permitted,
    }),
  }),
};
