import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { actionRequests, attemptRequests, BACKUP_OVERTAKEN } from '../../shared/cloud/index.ts';
import {
  EXAMPLE_ACCOUNT,
  EXAMPLE_CLIENT,
  placeHandedOverWebsite,
  seedExample,
} from '../seed/index.ts';
import { desktop, PASSWORD, signInCookie, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { commandRecord } from '../website-server/index.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  await placeHandedOverWebsite(cloud, PASSWORD);
  // Its client works there without an account at GitHub.
  await cloud.database.deleteFrom('prepared_workspaces').execute();
  const connection = JSON.stringify({ ssh: { fingerprint: 'SHA256:studio' } });
  await cloud.database.updateTable('hostings').set({ connection }).execute();
});
afterAll(() => cloud.close());

/** Somebody whose workspace has the website under this name, with an approved Action for it. */
async function approver(email: string, name: string) {
  const { database } = cloud;
  const person = cloud.caller(await signInCookie(cloud.origin, email));
  const { id: site, workspace_id: org } = await database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', name)
    .executeTakeFirstOrThrow();
  const { id: task } = await database
    .insertInto('tasks')
    .values({
      workspace_id: org,
      site_id: site,
      title: `${email} updates a plugin`,
      status: 'needs_approval',
      origin: 'human',
      source: JSON.stringify({ kind: 'conversation' }),
      selection: JSON.stringify({ provider: 'codex', model: 'm' }),
    })
    .returning('id')
    .executeTakeFirstOrThrow();
  const place = { org, task };
  await person.ask(actionRequests.decide, { ...place, body: { action: 'approve', revision: 1 } });
  const device = desktop();
  return {
    person,
    place,
    claim: async () => (await person.ask(attemptRequests.claim, { org, body: device })).task,
    waits: async () => (await person.ask(actionRequests.read, place)).waitsFor,
  };
}

test('one WordPress in two workspaces is changed by one Action at a time, and neither reads the other’s', async () => {
  const robin = await approver(EXAMPLE_ACCOUNT, 'Harbor Bakery');
  const june = await approver(EXAMPLE_CLIENT, 'Harbor Bakery shop');
  const [first, second] = await Promise.all([june.claim(), robin.claim()]);
  expect([first, second].filter(Boolean)).toHaveLength(1);
  const [ahead, behind] = first ? [june, robin] : [robin, june];
  expect(await behind.claim()).toBeNull();
  const other = await behind.waits();
  expect(other).toMatchObject({ reason: 'action' });
  expect(other?.action).toBeUndefined();

  // Its computer goes away in the middle of a command.
  const attempt = (first ?? second)?.attempt ?? '';
  // Whose person has the website brought back meanwhile makes its backup again.
  const [commands, command, restore] = [
    commandRecord(cloud, () => null),
    randomUUID(),
    randomUUID(),
  ];
  const former = { at: new Date().toISOString(), folder: '/backups/former' };
  const reply = await cloud.database
    .insertInto('project_runs')
    .columns(['site_id', 'workspace_id', 'user_id'])
    .expression(({ selectFrom }) =>
      selectFrom('tasks')
        .select(['site_id', 'workspace_id', 'user_id'])
        .where('id', '=', behind.place.task),
    )
    .returning('id')
    .executeTakeFirstOrThrow();
  const bringing = 'TRELLANE_PUTS_BACK=1 TRELLANE_BRINGS_BACK=1; cd .';
  await commands.begin(restore, { accessId: reply.id }, bringing);
  await commands.end(restore, 0);
  const overtaken = { ...ahead.place, body: { attempt, backup: former } };
  expect(await ahead.person.send(attemptRequests.openSession, overtaken)).toMatchObject({
    status: 409,
    error: BACKUP_OVERTAKEN,
  });
  await cloud.database.deleteFrom('project_runs').where('id', '=', reply.id).execute();
  const backup = { at: new Date().toISOString(), folder: '/backups/one' };
  const { id: runId } = await ahead.person.ask(attemptRequests.openSession, {
    ...ahead.place,
    body: { attempt, backup },
  });
  await commands.begin(command, { accessId: runId }, 'sleep 70; wp option update blogdescription');
  await ahead.person.ask(attemptRequests.fail, {
    ...ahead.place,
    body: { attempt, error: 'The app has quit.', canceled: false },
  });
  expect(await behind.claim()).toBeNull();
  expect(await behind.waits()).toMatchObject({ reason: 'command' });
  await commands.end(command, 0);
  expect(await behind.claim()).toMatchObject({ phase: 'execute' });
});
