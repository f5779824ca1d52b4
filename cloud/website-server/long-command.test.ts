import { PassThrough } from 'node:stream';
import { text } from 'node:stream/consumers';
import { expect, test } from 'vitest';
import type { ServerConnections } from './connections.ts';
import { runLong } from './long-command.ts';

test('a command that never answers is ended on its server after its limit', async () => {
  const channel = Object.assign(new PassThrough(), {
    stderr: new PassThrough(),
    end() {},
    close() {
      channel.push(null);
      channel.stderr.end();
      channel.emit('close', 0);
    },
  });
  const ran: string[] = [];
  const run = async (_server: unknown, command: string) => {
    ran.push(command);
    return channel;
  };
  const connections = { run, order: run } as unknown as ServerConnections;
  const place = { signIn: {}, folder: '.', php: '' } as Parameters<typeof runLong>[1];
  const { signal } = new AbortController();
  const order = { command: 'wp eval "sleep( 4000 );"', signal, limit: 50 };
  const { output, ended } = await runLong(connections, place, order);
  expect(await text(output)).toBe('');
  expect(await ended).toEqual({ exitCode: null, stderr: '' });
  expect(ran[1]).toContain('kill -TERM');
});
