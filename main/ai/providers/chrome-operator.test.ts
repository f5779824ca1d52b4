import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';
import { chromeOperatorServer } from './chrome-operator.ts';

test('the browser tools start from the computer alone', async () => {
  const { command, args, env } = chromeOperatorServer;
  // No network, no package manager, and none of the app's own surroundings.
  const server = spawn(command, args, {
    env: { ...env, PATH: '', npm_config_offline: 'true' },
    stdio: ['pipe', 'pipe', 'ignore'],
  });
  const hello = {
    protocolVersion: '2025-06-18',
    capabilities: {},
    clientInfo: { name: 'a', version: '1' },
  };
  server.stdin.write(
    `${JSON.stringify({ jsonrpc: '2.0', id: 1, method: 'initialize', params: hello })}\n`,
  );
  const [answer] = await once(server.stdout, 'data');
  server.kill();
  expect(JSON.parse(String(answer))).toMatchObject({
    id: 1,
    result: { capabilities: { tools: {} } },
  });
});
