import { existsSync, readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { z } from 'zod';

const configuration = z.object({
  mcpServers: z.record(
    z.string(),
    z.looseObject({
      type: z.string(),
      url: z.string().optional(),
      headers: z.record(z.string(), z.string()).optional(),
      command: z.string().optional(),
      args: z.array(z.string()).optional(),
    }),
  ),
});
const answer = z.object({
  result: z.looseObject({
    tools: z.array(z.looseObject({ name: z.string() })).optional(),
    isError: z.boolean().optional(),
    content: z
      .array(z.looseObject({ text: z.string().optional(), data: z.string().optional() }))
      .optional(),
  }),
});

const LONGEST_START = 30_000;

/** Whether the environment sends this request to a proxy, which finds nothing on this computer. */
function takesProxy({ hostname }: URL) {
  const { HTTPS_PROXY, HTTP_PROXY, NO_PROXY = '' } = process.env;
  return Boolean(HTTPS_PROXY || HTTP_PROXY) && !NO_PROXY.split(',').includes(hostname);
}

/** The app's own tools, over HTTP. */
export function toolServer(given: string | undefined) {
  const text = given && existsSync(given) ? readFileSync(given, 'utf8') : given;
  const servers = Object.values(text ? configuration.parse(JSON.parse(text)).mcpServers : {});
  const server = servers.find(({ type }) => type === 'http');
  // Servers that the tool would start itself count as started where their files are: it would take a second each time.
  const missing = servers.some(
    ({ type, command = '', args: [file = ''] = [] }) =>
      type === 'stdio' && !(existsSync(command) && existsSync(file)),
  );
  let id = 0;

  async function request(method: string, params: unknown) {
    if (!server?.url) throw new Error('The app offers no tools.');
    if (takesProxy(new URL(server.url))) throw new Error('The proxy knows no such server.');
    id += 1;
    const response = await fetch(server.url, {
      method: 'POST',
      headers: { ...server.headers, 'content-type': 'application/json' },
      body: JSON.stringify({ jsonrpc: '2.0', id, method, params }),
    });
    return answer.parse(await response.json()).result;
  }

  return {
    /** Before its first turn the tool waits for every server, and long for one that does not answer. */
    started: () => (missing ? wait(LONGEST_START) : Promise.resolve()),
    async names(): Promise<string[]> {
      if (!server) return [];
      return ((await request('tools/list', {})).tools ?? []).map(({ name }) => name);
    },
    async call(name: string, args: unknown) {
      const { isError = false, content = [] } = await request('tools/call', {
        name,
        arguments: args,
      });
      return {
        failed: isError,
        text: content.flatMap((item) => item.text ?? []).join('\n'),
        pictures: content.flatMap((item) => item.data ?? []),
      };
    },
  };
}
