import { randomUUID } from 'node:crypto';
import { actionRequests, attemptRequests, chatRequests } from '../shared/cloud/index.ts';
import { desktop, type Person, say, startTestCloud } from './test-cloud.ts';

const NAMES = ['robin', 'june', 'ed', 'clara'] as const;
export type Name = (typeof NAMES)[number];
export type Studio = Awaited<ReturnType<typeof startStudio>>;

/**
 * Robin owns a workspace and June opens its hosting, on which several clients' websites may lie. Ed, who is in the team, and
 * Clara, the client, work on one of these websites alone. Each has a computer.
 */
export async function startStudio() {
  const cloud = await startTestCloud();
  const { database } = cloud;
  const people = {} as Record<Name, Person>;
  const computers = {} as Record<Name, string>;
  const [org, hosting, site] = [randomUUID(), randomUUID(), randomUUID()];
  const selection = { provider: 'codex' as const, model: 'm' };
  await database.insertInto('workspaces').values({ id: org, name: 'Studio' }).execute();
  await database
    .insertInto('hostings')
    .values({ id: hosting, workspace_id: org, name: 'Studio server', provider: 'manual' })
    .execute();
  const website = { name: 'Orchard Lane', url: 'https://orchardlane.example' };
  await database
    .insertInto('websites')
    .values({ id: site, workspace_id: org, hosting_id: hosting, ...website })
    .execute();
  for (const name of NAMES) {
    computers[name] = randomUUID();
    people[name] = await cloud.person(`${name}@example.com`);
    const own = { workspace_id: org, user_id: people[name].user.id };
    if (name !== 'clara')
      await database
        .insertInto('members')
        .values({ ...own, role: name === 'robin' ? 'owner' : 'editor' })
        .execute();
    if (name !== 'robin')
      await database
        .insertInto('resource_grants')
        .values({
          ...own,
          access: 'operate',
          hosting_id: name === 'june' ? hosting : null,
          site_id: name === 'june' ? null : site,
        })
        .execute();
  }

  const claim = async (name: Name, deviceId = computers[name]) => {
    const body = desktop({ deviceId, deviceName: name });
    return (await people[name].ask(attemptRequests.claim, { org, body })).task;
  };

  return {
    ...{ cloud, people, computers, org, hosting, site, selection, claim },

    /** An Action that a person has approved and their computer carries out. */
    async working(name: Name) {
      const { id: task } = await database
        .insertInto('tasks')
        .values({
          ...{ workspace_id: org, site_id: site, title: 'Update a plugin', origin: 'human' },
          status: 'needs_approval',
          source: JSON.stringify({ kind: 'conversation' }),
          selection: JSON.stringify(selection),
        })
        .returning('id')
        .executeTakeFirstOrThrow();
      const body = { action: 'approve', revision: 1 } as const;
      await people[name].ask(actionRequests.decide, { org, task, body });
      return { task, attempt: (await claim(name))?.attempt ?? '' };
    },

    /** What a person's agent does with the Actions of the website, in a new conversation there. */
    async agentDoes(name: Name, operation: string, args: object = {}) {
      const body = { title: 'Work', siteId: site };
      const { id: chat } = await people[name].ask(chatRequests.create, { org, body });
      const incidentId = await say(people[name], { org, chat });
      const does = { incidentId, operation, ...args };
      return people[name].ask(actionRequests.useTool, { org, chat, body: does });
    },
  };
}
