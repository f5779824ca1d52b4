import { afterAll, beforeAll, expect, test } from 'vitest';
import {
  hostingRequests,
  siteGroundRequests,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { EXAMPLE_ACCOUNT, seedExample } from '../seed/index.ts';
import { PASSWORD, signInCookie, startTestCloud, type TestCloud } from '../test-cloud.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
});
afterAll(() => cloud?.close());

test('another account than before, or one that another hosting has, replaces nothing unasked', async () => {
  const person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const { org } = await cloud.database
    .selectFrom('hostings')
    .select('workspace_id as org')
    .where('name', '=', 'Client SiteGround')
    .executeTakeFirstOrThrow();
  const add = async (name: string) => {
    const body = { name, provider: 'siteground' } as const;
    const { id: hosting } = await person.ask(hostingRequests.create, { org, body });
    return async (websites: string[], isMeant?: boolean) => {
      const sent = { websites, ...(isMeant && { isMeant }) };
      const place = { org, hosting };
      const { question = '' } = await person.ask(siteGroundRequests.saveInventory, {
        ...place,
        body: sent,
      });
      const { hosting: all } = await person.ask(workspaceRequests.snapshot, { org });
      const saved = all.find(({ id }) => id === hosting)?.connection.sitegroundInventory;
      return { question, saved: saved?.websites };
    };
  };
  const [first, second] = [await add('First'), await add('Second')];
  const [one, other] = [['fir.example', 'yew.example'], ['oak.example']];
  expect(await first(one)).toEqual({ question: '', saved: one });
  expect(await first(['fir.example'])).toEqual({ question: '', saved: ['fir.example'] });
  expect(await first(other)).toEqual({
    question: 'Chrome is signed in to another account than before: oak.example.',
    saved: ['fir.example'],
  });
  expect(await first(other, true)).toEqual({ question: '', saved: other });
  expect(await second(other)).toEqual({
    question: 'Chrome is signed in to the account oak.example, which First has already.',
    saved: undefined,
  });
});
