import { afterEach, expect, test } from 'vitest';
import { Pictured, type ToolGroup } from '../tool-group/index.ts';
import { projectMcp } from './index.ts';

const FAILED = 'The project operation could not complete. Check website access and retry.';
const definition = (name: string) => ({ name, description: name, inputSchema: {} });
const tools = (...names: string[]): ToolGroup => ({
  definitions: names.map(definition),
  async call(name, args) {
    if (name === 'broken') throw new Error('a secret reason');
    if (name === 'drawn') return new Pictured('Home', [{ data: 'iVBO', mimeType: 'image/png' }]);
    return name === 'refused' ? { error: 'Not now.' } : { given: args };
  },
});

let running = new AbortController();
afterEach(() => {
  running.abort();
  running = new AbortController();
});

async function endpoint(...names: string[]) {
  const { config } = await projectMcp(tools(...names), running.signal);
  const { url, headers, timeout } = config.mcpServers.trellane;
  const send = (body: unknown, change: RequestInit & { path?: string } = {}) =>
    fetch(new URL(change.path ?? '/mcp', url), {
      method: 'POST',
      body: typeof body === 'string' ? body : JSON.stringify(body),
      ...change,
      headers: { ...headers, ...change.headers },
    });
  return { send, timeout };
}

test('only the run’s own tool gets in, and only by the one door', async () => {
  const { send } = await endpoint();
  const ping = { jsonrpc: '2.0', id: 1, method: 'ping' };
  const status = async (change?: Parameters<typeof send>[1], body: unknown = ping) =>
    (await send(body, change)).status;
  expect(await status()).toBe(200);
  expect(await status({ headers: { Authorization: 'Bearer 00' } })).toBe(403);
  expect(await status({ headers: { Origin: 'http://127.0.0.1' } })).toBe(403);
  expect(await status({ path: '/mcp/' })).toBe(403);
  expect(await status({ path: '/mcp?a' })).toBe(403);
  expect(await status({ method: 'GET', body: undefined })).toBe(405);
  expect(await status({}, { method: 'notifications/initialized' })).toBe(202);
  expect(await status({}, ' '.repeat(2_000_001))).toBe(413);
  expect(await status({}, JSON.stringify(ping).padEnd(2_000_000))).toBe(200);
  running.abort();
  await expect(send(ping)).rejects.toThrow();
});

test('a call gets its tool’s result, a refusal as such, and never the text of a failure', async () => {
  const { send } = await endpoint('works', 'refused', 'broken');
  const call = async (name: string) => {
    const params = { name, arguments: { a: 'ü' } };
    const answer = await send({ id: 7, method: 'tools/call', params });
    const { id, result } = await answer.json();
    return [id, result.isError, result.content[0].text];
  };
  expect(await call('works')).toEqual([7, false, '{"given":{"a":"ü"}}']);
  expect(await call('refused')).toEqual([7, true, '{"error":"Not now."}']);
  expect(await call('broken')).toEqual([7, true, FAILED]);
  expect(await call('unknown')).toEqual([7, true, FAILED]);
  const unreadable = await (await send('{')).json();
  expect(unreadable).toMatchObject({ id: null, result: { isError: true } });
  const other = await (await send({ id: 'a', method: 'resources/list' })).json();
  expect(other.error).toEqual({ code: -32601, message: 'Unsupported project method.' });
});

test('what a tool shows is seen beside what it says', async () => {
  const { send } = await endpoint('drawn');
  const params = { name: 'drawn', arguments: {} };
  const { result } = await (await send({ id: 1, method: 'tools/call', params })).json();
  expect(result.content).toEqual([
    { type: 'text', text: '"Home"' },
    { type: 'image', data: 'iVBO', mimeType: 'image/png' },
  ]);
});

test('app operations may take longer', async () => {
  expect((await endpoint('trellane_app_operation')).timeout).toBe(930_000);
  expect((await endpoint('other')).timeout).toBe(165_000);
});
