import { afterAll, beforeAll, expect, test } from 'vitest';
import { invitationRequests, teamRequests, workspaceRequests } from '../../shared/cloud/index.ts';
import { startTestCloud, type TestCloud } from '../test-cloud.ts';
import { whoseAddress } from './whose-address.ts';

let cloud: TestCloud;
beforeAll(async () => {
  cloud = await startTestCloud({ deliver: async () => 'failed' });
});
afterAll(() => cloud?.close());

test('an address that anybody may have taken is named as such, but not to the owner of a workspace that has invited its person', async () => {
  const [ann, june, guest, stranger] = [
    await cloud.person('ann@example.com'),
    await cloud.person('june@example.com'),
    await cloud.person('guest@example.com'),
    await cloud.person('stranger@example.com'),
  ];
  const { id: org } = await ann.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  for (const person of [june, guest]) {
    const invited = { email: person.user.email, role: 'admin' as const };
    // No mail brought the link, so it has proved nobody's address.
    const { url } = await ann.ask(teamRequests.invite, { org, body: invited });
    const [, token = ''] = url.split('#invite=');
    await person.ask(invitationRequests.accept, { body: { token } });
  }

  const isNamed = async (person: typeof ann, asked?: typeof ann) =>
    (await whoseAddress(cloud.database, { userId: person.user.id, asked: asked?.user ?? null })) !==
    '';
  expect([
    await isNamed(june),
    await isNamed(june, stranger),
    await isNamed(stranger, ann),
    // Ann may have invited both to deceive one of them.
    await isNamed(june, guest),
    await isNamed(june, ann),
    await isNamed(june, june),
  ]).toEqual([true, true, true, true, false, false]);
  const verified = { email_verified: true };
  await cloud.database.updateTable('users').set(verified).where('id', '=', june.user.id).execute();
  expect(await isNamed(june, stranger)).toBe(false);
});
