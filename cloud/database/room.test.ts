import { randomBytes, randomUUID } from 'node:crypto';
import fs from 'node:fs';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { actionRequests, chatRequests, workspaceRequests } from '../../shared/cloud/index.ts';
import { EXAMPLE_ACCOUNT, seedExample } from '../seed/index.ts';
import { freshDataFolder, PASSWORD, signInCookie, startTestCloud } from '../test-cloud.ts';

const MB = 1024 ** 2;

test('an embedded database waits for room, and is read while its disk is full', async () => {
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  let free = 20 * MB;
  const folder = await freshDataFolder();
  const starting = startTestCloud({ database: { kind: 'folder', folder, free: () => free } });
  await expect
    .poll(() => said.mock.calls.flat())
    .toEqual([expect.stringContaining(`as soon as ${folder} has`)]);
  expect(await Promise.race([starting, pause(500, 'waits')])).toBe('waits');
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

test('what was written before the last bytes of a disk went can be read for the first time', async () => {
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  let free = 1000 * MB;
  const folder = await freshDataFolder();
  const cloud = await startTestCloud({ database: { kind: 'folder', folder, free: () => free } });
  const person = await cloud.person('ana@example.com');
  const { id: org } = await person.ask(workspaceRequests.create, { body: { name: 'Studio' } });
  const { id: chat } = await person.ask(chatRequests.create, {
    org,
    body: { title: 'Long', siteId: null },
  });
  const content = randomBytes(50_000).toString('hex');
  const write = () =>
    person.ask(chatRequests.saveMessage, {
      org,
      chat,
      body: { id: randomUUID(), role: 'user', content, provider: null, status: 'complete' },
    });
  await write();
  const now = performance.now();
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => now + 10 * 60_000);
  await write();
  clock.mockRestore();

  free = 0;
  const { writeSync } = fs;
  const disk = vi.spyOn(fs, 'writeSync').mockImplementation(((
    file: number,
    data: Uint8Array,
    offset: number,
    length: number,
    position: number,
  ) => {
    if (position + length > fs.fstatSync(file).size)
      throw Object.assign(new Error('ENOSPC: no space left on device'), { code: 'ENOSPC' });
    return writeSync(file, data, offset, length, position);
  }) as typeof writeSync);
  const { messages } = await person.ask(chatRequests.messages, { org, chat });
  expect(messages.map((message) => message.content)).toEqual([content, content]);
  disk.mockRestore();
  await cloud.close();
  said.mockRestore();
});

test('a decision counts whole although the disk fills as it is saved', async () => {
  const said = vi.spyOn(console, 'error').mockImplementation(() => {});
  let free = 1000 * MB;
  let isDeciding = false;
  const folder = await freshDataFolder();
  const cloud = await startTestCloud({
    database: { kind: 'folder', folder, free: () => free },
    prepare: ({ database, signIn }) => seedExample(database, signIn, PASSWORD),
    onQuery: (text) => {
      if (isDeciding && text.startsWith('insert into "task_events"')) free = 50 * MB;
    },
  });
  const person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const { workspaces } = await person.ask(workspaceRequests.list, {});
  const org = workspaces[0]?.id ?? '';
  const { tasks } = await person.ask(actionRequests.list, { org, query: {} });
  const { id: task = '', revision = 0 } = tasks.find(({ status }) => status === 'backlog') ?? {};
  isDeciding = true;
  const decision = { action: 'update', revision, details: 'In red.' } as const;
  expect(await person.send(actionRequests.decide, { org, task, body: decision })).toEqual({
    status: 200,
  });
  const saved = await person.ask(actionRequests.read, { org, task });
  expect(saved.task.details).toBe('In red.');
  expect(
    await person.send(chatRequests.create, { org, body: { title: 'x', siteId: null } }),
  ).toMatchObject({ status: 503 });
  await cloud.close();
  said.mockRestore();
});
