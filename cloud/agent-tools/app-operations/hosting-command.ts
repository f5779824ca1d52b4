/*
 * Lets an agent run a shell command on a hosting's server, tied to the person, chat and incident
 * it was asked in. The touches step reports the hosting and any neighbouring websites the command
 * names. The prepare step checks the hosting, the person's level and the chosen server, and
 * returns a function that finds the server, notes the activity and then starts the command. The
 * right to operate can be read afresh through a callback handed to the runner.
 */
import { z } from 'zod';
import { id } from '../../../shared/cloud/index.ts';
import { websitesNamed } from '../../../shared/named-websites/index.ts';
import type { Database } from '../../database/index.ts';
import { surroundingsOf } from '../../hostings/index.ts';
import { notFound, Refusal } from '../../http/refusal.ts';
import { atLeast, noteSupportActivity, readAccess } from '../../rights/index.ts';
import { serverOfHosting } from '../../website-server/index.ts';
import { type AgentRequest, appOperation } from './operation.ts';

const MOST_OUTPUT = 256 * 1024;

export const hostingCommand = appOperation({
  description:
    'Runs a command on a hosting’s server under its saved SSH login, with whatever that login may do there. It needs no website. resourceId is the hosting. Where that has several servers with an access of their own, serverId names one, as trellane_inventory lists them. The result has the command’s exit code and output; without an exit code its end is unknown, so check the server before you run it again. A long command is answered as running: send the same request again to wait for its end.',
  input: z.strictObject({
    resourceId: id,
    data: z.strictObject({
      serverId: id.optional(),
      command: z.string().min(1).max(100_000),
      timeoutSeconds: z.int().min(1).max(900).default(120),
    }),
  }),
  // Besides the hosting itself, this lists websites on the same server that the command text
  // mentions, so the effect on them is declared as well.
  touches: async (asked, { resourceId, data }) => ({
    hostings: [resourceId],
    commanded: resourceId,
    sites: await neighboursNamed(asked, resourceId, data),
  }),
  async prepare({ services, access, user, chatId, incidentId }, { resourceId, data }) {
    const hosting = await services.database
      .selectFrom('hostings')
      .select('id')
      .where('id', '=', resourceId)
      .where('workspace_id', '=', access.workspaceId)
      .executeTakeFirst();
    const level = access.toHosting(resourceId);
    // A hosting outside the workspace and one the person may not view get the same answer, so the
    // reply does not reveal that it exists. The 403 below is for people who can already see it.
    if (!hosting || !atLeast(level, 'view')) throw notFound('hosting');
    if (!atLeast(level, 'operate'))
      throw new Refusal(403, 'The person can view this hosting, but not work on its server.');
    const { serverId } = data;
    // A serverId must belong to this hosting; otherwise an id from another hosting could be passed
    // along with rights held only here.
    if (serverId) await demandServer(services.database, resourceId, serverId);
    // The runner's limit is in milliseconds: the default of 120 seconds becomes 120000, the
    // longest allowed 900 becomes 900000.
    const limit = data.timeoutSeconds * 1000;
    const command = { command: data.command, limit, mostBytes: MOST_OUTPUT };
    // Reads the rights again from the database on each call, because the access object from
    // prepare may be out of date by then. Someone no longer in the workspace yields undefined and
    // is refused.
    const isAllowed = async () => {
      const now = await readAccess(services.database, access.workspaceId, user.id);
      return now !== undefined && atLeast(now.toHosting(resourceId), 'operate');
    };
    return async () => {
      const server = await serverOfHosting(services, resourceId, serverId);
      if (!server) throw new Refusal(409, 'This hosting has no verified server access.');
      // Noted before the command starts, so the activity is on record even if the run fails or its
      // end stays unknown.
      await noteSupportActivity(services.database, access, { hosting: resourceId }, 'worked on');
      return services.servers.runForAgent(server, command, {
        ...server.signIn.savedAt,
        userId: user.id,
        chatId,
        incidentId,
        isAllowed,
      });
    };
  },
});

/** On the conversation's own server; leave for another one holds for all that lies there. */
async function neighboursNamed(
  { services, access, siteId }: AgentRequest,
  hostingId: string,
  { serverId, command }: { serverId?: string | undefined; command: string },
): Promise<string[]> {
  // Looks up whether the conversation's website lies on this hosting. Without a siteId the query
  // is skipped and own stays falsy.
  const own =
    siteId &&
    (await services.database
      .selectFrom('websites')
      .select('id')
      .where('id', '=', siteId)
      .where('hosting_id', '=', hostingId)
      .executeTakeFirst());
  const server = own ? await serverOfHosting(services, hostingId, serverId) : undefined;
  // An empty list means that no single website is named, either because the conversation belongs
  // elsewhere or because no server was found. The hosting is still reported by the caller.
  if (!server) return [];
  const surroundings = await surroundingsOf(services, access, server);
  return websitesNamed(command, surroundings).map(({ id }) => id);
}

async function demandServer(database: Database, hostingId: string, serverId: string) {
  const server = await database
    .selectFrom('hosting_servers')
    .select('id')
    .where('id', '=', serverId)
    .where('hosting_id', '=', hostingId)
    .executeTakeFirst();
  // An unknown server and one of another hosting end in the same error.
  if (!server) throw notFound('server');
}
