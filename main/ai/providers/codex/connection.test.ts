import { afterEach, expect, test, vi } from 'vitest';
import { composeDesktopPlatform } from '../../../platform/index.ts';
import { UnsupportedProviderRequest } from '../questions/index.ts';
import { CodexConnection } from './connection.ts';

const unused = { prepare: async () => '' };
const { processes } = composeDesktopPlatform('darwin', {
  sealedCore: unused,
  windowsCore: unused,
}).providerRuntime;

/** A program that writes these lines, and then sends back each line that it gets as a notification. */
function connectionTo(...lines: unknown[]) {
  const program = `
    for (const line of ${JSON.stringify(lines)}) console.log(typeof line === 'string' ? line : JSON.stringify(line));
    require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
      const message = JSON.parse(line);
      if (message.method === 'fail') console.log(JSON.stringify({ id: message.id, error: { message: 'secret' } }));
      else if (message.method === 'late') setTimeout(() => console.log(JSON.stringify({ id: message.id, result: 1 })), 100);
      else if (message.method === 'end') process.exit();
      else console.log(JSON.stringify({ method: 'heard', params: message }));
    });`;
  const connection = new CodexConnection({
    executable: process.execPath,
    args: ['-e', program],
    cwd: '/',
    env: {},
    family: processes,
  });
  open.push(connection);
  const heard: object[] = [];
  connection.onNotification = (_method, params) => heard.push(params);
  return { connection, heard };
}
const open: CodexConnection[] = [];
afterEach(() => {
  for (const connection of open.splice(0)) connection.close();
});

test('each request of Codex gets its own answer, a failed tool call one that says nothing', async () => {
  const { connection, heard } = connectionTo(
    'Welcome!',
    { id: 'a', method: 'item/tool/call', params: {} },
    { id: 'b', method: 'ask' },
    { id: 'c', method: 'unknown' },
    { id: 'd', method: 'broken' },
  );
  connection.onToolCall = async () => {
    throw new Error('secret');
  };
  connection.onRequest = async (method) => {
    if (method === 'ask') return { answer: 1 };
    throw method === 'unknown' ? new UnsupportedProviderRequest(method) : new Error('Broken.');
  };
  await expect.poll(() => heard).toHaveLength(4);
  const text = 'The admitted project tool could not complete.';
  expect(heard).toEqual(
    expect.arrayContaining([
      { id: 'a', result: { success: false, contentItems: [{ type: 'inputText', text }] } },
      { id: 'b', result: { answer: 1 } },
      {
        id: 'c',
        error: {
          code: -32601,
          message: 'Trellane cannot answer the provider request "unknown" yet.',
        },
      },
      { id: 'd', error: { code: -32603, message: 'Broken.' } },
    ]),
  );
});

test('a request that nobody can answer in this run is refused by its name', async () => {
  const { heard } = connectionTo({ id: 7, method: 'ask' });
  await vi.waitFor(() =>
    expect(heard).toEqual([
      {
        id: 7,
        error: {
          code: -32601,
          message: 'Trellane cannot answer the provider request "ask" in this run.',
        },
      },
    ]),
  );
});

test('a request ends by an answer, an error, its time limit, or the end of Codex', async () => {
  const { connection } = connectionTo();
  const failures: string[] = [];
  connection.onFailure = (message) => failures.push(message);
  await expect(connection.request('fail', {})).rejects.toThrow(
    'Codex could not complete this request. Check your account in Codex and try again.',
  );
  await expect(connection.request('late', {}, 20)).rejects.toThrow('Codex took too long');
  expect(await connection.request('late', {})).toBe(1);
  await expect(connection.request('end', {})).rejects.toThrow('The Codex connection closed.');
  await expect(connection.request('late', {})).rejects.toThrow('Codex is no longer connected.');
  expect(failures).toEqual(['Codex stopped before completing this request.']);
});
