import { endSilentAttempts, settingOf } from '../actions/index.ts';
import type { Database } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { type Access, visibleSites } from '../rights/index.ts';
import { leftBehind, liveAccesses, touching } from '../website-server/index.ts';
import { publishingDocuments, signatureOf } from './documents.ts';
import { type Asking, currentSetup, setupRecord } from './setups.ts';

/** What the agent of a setup has to know of it, of its website and of who else is at work there. */
export async function setupContext(
  services: Services,
  access: Access,
  asking: Asking & { chatId: string },
) {
  const { database } = services;
  const { siteId, chatId } = asking;
  const setup = await currentSetup(database, asking);
  if (!setup) throw notFound('workflow setup');
  const website = await database
    .selectFrom('websites')
    .select(['id', 'name', 'url', 'status', 'kind', 'platform', 'platform_version'])
    .where('id', '=', siteId)
    .executeTakeFirstOrThrow();
  const { workspaceId } = access;
  const documents = await publishingDocuments(services, workspaceId, setup);
  const settings = await settingOf(database, siteId);
  return {
    setup: setupRecord(setup, asking),
    website,
    waitingForResponses: await othersWork(services, siteId, chatId),
    documents,
    contextSignature: signatureOf(documents),
    environments: await environments(database, await visibleSites(database, access)),
    settings,
  };
}

/** Other conversations' replies, Actions and commands, but nobody's open terminal. */
async function othersWork(services: Services, siteId: string, chatId: string) {
  const { database } = services;
  await endSilentAttempts(services, { siteId });
  const command = await leftBehind(database)
    .select('server_commands.id')
    .where(touching(siteId))
    .limit(1)
    .executeTakeFirst();
  const reply = await liveAccesses(database)
    .where('site_id', '=', siteId)
    .where('chat_id', 'is not', null)
    .where('chat_id', '!=', chatId)
    .limit(1)
    .executeTakeFirst();
  const attempt = await database
    .selectFrom('task_attempts')
    .select('id')
    .where('site_id', '=', siteId)
    .where('ended_at', 'is', null)
    .executeTakeFirst();
  return (command ?? reply ?? attempt) !== undefined;
}

const environments = (database: Database, siteIds: readonly string[]) =>
  database
    .selectFrom('site_environments')
    .select([
      'site_id as siteId',
      'server_id as serverId',
      'environment',
      'site_environments.revision',
    ])
    .where('site_id', 'in', siteIds)
    .execute();
