import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { chatRequests, workspaceRequests } from '../../shared/cloud/index.ts';
import { freshDataFolder, startTestCloud } from '../test-cloud.ts';

const MB = 1024 ** 2;

test('an embedded database waits for room, and is read while its disk is full', async () => {
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  let free = 20 * MB;
  const folder = await freshDataFolder();
  const starting = startTestCloud({ database: { kind: 'folder', folder, free: () => free } });
  expect(await Promise.race([starting, pause(500, 'waits')])).toBe('waits');
  expect(said.mock.calls.flat()).toEqual([expect.stringContaining(`as soon as ${folder} has`)]);
  free = 1000 * MB;
  const cloud = await starting;
  const person = await cloud.person('ana@example.com');
  const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const create = (title: string) =>
    person.send(chatRequests.create, { org, body: { title, siteId: null } });

  expect(await create('Before')).toMatchObject({ status: 200 });
  free = 50 * MB;
  expect(await create('Lost')).toMatchObject({
    status: 503,
    error: expect.stringMatching(/^The service’s disk is full, so nothing can be saved there\./),
  });
  const titles = async () =>
    (await person.ask(workspaceRequests.snapshot, { org })).chats.map(({ title }) => title);
  expect(await titles()).toEqual(['Before']);
  free = 1000 * MB;
  expect(await create('After')).toMatchObject({ status: 200 });
  expect((await titles()).sort()).toEqual(['After', 'Before']);
  await cloud.close();
  said.mockRestore();
});
