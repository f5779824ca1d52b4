/*
 * Checks what the status of a sign-in says while its answer is still being worked on, and what it
 * says once that work is over without a result. The attempt is written straight into the database,
 * and its status is read once under the attempt's lock and once without it.
 */
import { randomUUID } from 'node:crypto';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { connectorRequests, workspaceRequests } from '../../shared/cloud/index.ts';
import { alone } from '../base/one-at-a-time.ts';
import { startTestCloud, type TestCloud } from '../test-cloud.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
});
afterAll(() => cloud?.close());

test('whoever comes back in the last moment is not told that it was too late', async () => {
  const person = await cloud.person('robin@example.com');
  const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const id = randomUUID();
  await cloud.database
    .insertInto('connector_attempts')
    .values({
      id,
      workspace_id: org,
      user_id: person.user.id,
      provider: 'figma',
      account_id: null,
      account_revision: null,
      state_hash: null,
      verifier: '',
      expires_at: new Date(Date.now() - 1000),
      is_own: false,
    })
    .execute();
  const status = async () =>
    (await person.ask(connectorRequests.attempt, { org, attempt: id })).status;
  // The outside service is being asked who has signed in.
  const meanwhile = await alone(cloud.database, `sign-in ${id}`, status);
  // The expiry lies a second back, yet neither answer is "expired", because the missing state_hash
  // marks somebody who has already come back.
  expect([meanwhile?.result, await status()]).toEqual(['pending', 'failed']);
});
