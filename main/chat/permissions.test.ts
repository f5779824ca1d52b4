import { expect, test, vi } from 'vitest';
import { createPermissions } from './permissions.ts';

test('a server is asked for once in a conversation, and once in a reply where the person says no', async () => {
  const answers = ['deny', 'allow', 'allow'] as const;
  let next = 0;
  const permission = vi.fn(async () => answers[next++]);
  const permissions = createPermissions({ permission });
  const reply = (chatId: string) =>
    permissions({
      userId: 'robin',
      chatId,
      provider: 'Claude',
      interaction: { signal: new AbortController().signal, send() {} },
    });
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
