import { expect, test, vi } from 'vitest';
import type { PermissionQuestion } from '../../../shared/cloud/index.ts';
import { createPermissions } from './permissions.ts';
import { demandYes } from './with-permission.ts';

const ofRobin = {
  userId: 'robin',
  chatId: 'one',
  provider: 'Claude',
  interaction: { signal: new AbortController().signal, send() {} },
} as const;

test('the person reads all that a repository would change', async () => {
  const permission = vi.fn(async () => 'deny' as const);
  const wanted = {
    kind: 'repository' as const,
    name: 'june/plugin',
    live: 'https://bakery.example',
    holds: ['https://orchard.example'],
    replaces: 'robin/bakery',
  };
  await createPermissions({ permission })(ofRobin)({ id: 'r', detail: '', ...wanted });
  const topic = { provider: 'Claude', ...wanted, ids: ['r'] };
  expect(permission).toHaveBeenCalledWith(expect.objectContaining({ topic }), ofRobin.interaction);
});

test('a server is asked for once in a conversation, and once in a reply where the person says no', async () => {
  const answers = ['deny', 'allow', 'allow'] as const;
  let next = 0;
  const permission = vi.fn(async () => answers[next++]);
  const permissions = createPermissions({ permission });
  const reply = (chatId: string) => permissions({ ...ofRobin, chatId });
  const server = { kind: 'server', id: 'h', name: 'Orchard', detail: 'id' } as const;

  const refused = reply('one');
  expect(await Promise.all([refused(server), refused(server)])).toEqual([false, false]);
  expect(await refused(server)).toBe(false);
  expect(permission).toHaveBeenCalledTimes(1);
  expect(await reply('one')(server)).toBe(true);
  expect(await reply('one')(server)).toBe(true);
  expect(permission).toHaveBeenCalledTimes(2);
  await reply('two')(server);
  expect(permission).toHaveBeenCalledTimes(3);
});

test('websites of one server are asked about together, and another server by itself', async () => {
  let answer: 'allow' | 'deny' = 'allow';
  const permission = vi.fn(async (_: { subject: { text: string }[] }) => answer);
  const asked = () =>
    permission.mock.calls.splice(0).map(([{ subject }]) => subject.map(({ text }) => text));
  const permits = createPermissions({ permission })(ofRobin);
  const website = (name: string) => ({ id: `work on ${name}`, kind: 'website' as const, name });
  const server = { id: 'h', kind: 'server', name: 'Orchard' } as const;
  const demand = (...questions: PermissionQuestion[]) => demandYes(permits, questions, 'ls');

  await Promise.all([
    demand(website('a'), server, website('b')),
    demand(website('b'), website('c')),
  ]);
  expect(asked()).toEqual([['ls'], ['b\nc', 'ls'], ['ls']]);
  answer = 'deny';
  await expect(demand(website('a'), website('d'), website('e'))).rejects.toThrow('declined');
  await expect(demand(website('e'), website('f'))).rejects.toThrow('declined');
  await demand(website('a'), website('b'));
  expect(asked()).toEqual([['d\ne', 'ls']]);
});
