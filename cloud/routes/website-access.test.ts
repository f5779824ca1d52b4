import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import {
  actionRequests,
  attemptRequests,
  websiteAccessRequests,
} from '../../shared/cloud/index.ts';
import { EXAMPLE_ACCOUNT, seedExample } from '../seed/index.ts';
import { PASSWORD, signInCookie, startTestCloud } from '../test-cloud.ts';
import { saveServerSecret } from '../website-server/index.ts';

test('an Action’s agent goes to a neighbour unasked only where a person has approved words that name it', async () => {
  const cloud = await startTestCloud();
  const { database } = cloud;
  await seedExample(database, cloud.signIn, PASSWORD);
  const { id, hosting_id, workspace_id } = await database
    .selectFrom('websites')
    .selectAll()
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  const address = { hostname: '127.0.0.1', port: 1, username: 'studio' };
  const ssh = { ...address, fingerprint: 'SHA256:studio', verifiedAt: new Date().toISOString() };
  const connection = JSON.stringify({ ssh });
  await database.updateTable('hostings').set({ connection }).where('id', '=', hosting_id).execute();
  await saveServerSecret(cloud, hosting_id, { password: PASSWORD });

  const robin = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const action = await database
    .insertInto('tasks')
    .values({
      workspace_id,
      site_id: id,
      title: 'Take the menu over from https://northtrail.example.',
      status: 'needs_approval',
      origin: 'agent',
      source: JSON.stringify({ kind: 'conversation' }),
      selection: JSON.stringify({ provider: 'codex', model: 'm' }),
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  const place = { org: workspace_id, task: action.id };
  await robin.ask(actionRequests.decide, { ...place, body: { action: 'approve', revision: 1 } });
  const device = { deviceId: randomUUID(), deviceName: 'Laptop', capabilities: [] };
  const { task } = await robin.ask(attemptRequests.claim, { org: workspace_id, body: device });
  const backup = { at: new Date().toISOString(), folder: '/backups/one' };
  const { id: run } = await robin.ask(attemptRequests.openSession, {
    ...place,
    body: { attempt: task?.attempt ?? '', backup },
  });

  const asked = async () => {
    const { websites } = await robin.ask(websiteAccessRequests.surroundings, {
      org: workspace_id,
      run,
    });
    return websites.flatMap(({ question }) => question?.name ?? []);
  };
  expect(await asked()).toEqual([]);
  await database.updateTable('tasks').set({ risks: 'Not approved yet.' }).execute();
  expect(await asked()).toEqual(['https://northtrail.example']);
  await cloud.close();
}, 30_000);
