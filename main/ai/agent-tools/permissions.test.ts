import { expect, test, vi } from 'vitest';
import { createPermissions } from './permissions.ts';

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
  const topic = { provider: 'Claude', ...wanted };
  expect(permission).toHaveBeenCalledWith(expect.objectContaining({ topic }), ofRobin.interaction);
});

test('whoever allows one reply to follow what others wrote is not asked by those that began beside it', async () => {
  const answers: ((answer: 'allow' | 'deny') => void)[] = [];
  const permission = (_: unknown, { signal }: { signal: AbortSignal }) =>
    new Promise<'allow' | 'deny'>((answer, withdraw) => {
      answers.push(answer);
      signal.addEventListener('abort', () => withdraw(new Error('Withdrawn')));
    });
  const asks = (userId: string, id = 'words') =>
    createPermissions({ permission })({ ...ofRobin, userId })({
      ...{ id, kind: 'words', name: 'clara', detail: 'Print it' },
    });
  const all = [asks('robin'), asks('robin'), asks('robin'), asks('robin', 'more'), asks('june')];
  answers[0]?.('deny');
  expect(await all[0]).toBe(false);
  answers[1]?.('allow');
  expect(await Promise.all([all[1], all[2]])).toEqual([true, true]);
  for (const answer of answers.slice(3)) answer('deny');
  expect(await Promise.all(all.slice(3))).toEqual([false, false]);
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
