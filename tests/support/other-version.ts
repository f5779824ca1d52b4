import { randomUUID } from 'node:crypto';
import { createServer, request as send } from 'node:http';
import { type AddressInfo, connect } from 'node:net';
import { buffer } from 'node:stream/consumers';
import { type Form, presentRequests } from '../../scripts/versions.ts';
import { isObject, parsedJson } from '../../shared/parsed.ts';

const NEWER = 'of-a-newer-version';

/**
 * Between an app and the service at this address, as if each were of a later version than the other: requests and answers
 * say more in each part, and each list of things that are of one kind or another has one of a kind that nobody knows yet.
 */
export async function startOtherVersion(origin: string) {
  const { port } = new URL(origin);
  const server = createServer(async (asked, response) => {
    const body = await buffer(asked);
    const { method = 'GET', url: path = '/', headers } = asked;
    const { 'content-length': _, ...kept } = headers;
    const own = { ...kept, 'accept-encoding': 'identity' };
    const passed = send({ port, method, path, headers: own }, async (answer) => {
      const form = answer.statusCode === 200 && formOf(method, path);
      const { 'content-length': _, 'transfer-encoding': __, ...others } = answer.headers;
      response.writeHead(answer.statusCode ?? 502, others);
      if (!form) return void answer.pipe(response);
      const value = JSON.parse((await buffer(answer)).toString());
      response.end(JSON.stringify(newer(value, form, form)));
    });
    passed.once('error', () => response.destroy());
    response.once('close', () => passed.destroy());
    passed.end(withMore(path, body));
  });
  server.on('upgrade', (asked, desktop, head) => {
    const service = connect(Number(port), '127.0.0.1', () => {
      const lines = asked.rawHeaders.map((text, at) => text + (at % 2 ? '\r\n' : ': '));
      service.write(`GET ${asked.url} HTTP/1.1\r\n${lines.join('')}\r\n`);
      service.write(head);
      desktop.pipe(service).pipe(desktop);
    });
    service.on('error', () => desktop.destroy());
    desktop.on('error', () => service.destroy());
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    origin: `http://localhost:${(server.address() as AddressInfo).port}`,
    close() {
      server.close();
      server.closeAllConnections();
    },
  };
}

/** What an agent has the service do is its own words, in which nothing may be left out. */
const AGENTS = /\/chats\/[^/]+\/tool$/;

function withMore(path: string, body: Buffer) {
  const sent = AGENTS.test(path) ? undefined : parsedJson(body.toString());
  return isObject(sent) ? JSON.stringify({ ...sent, [NEWER]: { since: 'tomorrow' } }) : body;
}

const forms = Object.entries(presentRequests()).map(([name, { answer }]) => ({
  form: answer,
  path: new RegExp(`^${name.replace(/\{\w+\}/g, '[^/?]+')}(\\?|$)`),
}));
const formOf = (method: string, path: string) =>
  forms.find((one) => one.path.test(`${method} ${path}`))?.form;

function newer(value: unknown, written: Form, whole: Form): unknown {
  const form = written.$ref ? {} : written;
  const ways = form.anyOf ?? form.oneOf;
  if (ways) {
    const way = ways.find(({ type }) => type === (Array.isArray(value) ? 'array' : typeof value));
    return way && value !== null ? newer(value, way, whole) : value;
  }
  if (Array.isArray(value)) {
    const { items } = form;
    if (!items) return value;
    const all = value.map((item) => newer(item, items, whole));
    const unknown = unknownOf(all.at(-1), items);
    return unknown ? [...all, unknown] : all;
  }
  if (!isObject(value) || !form.properties) return value;
  const parts = Object.entries(value).map(([name, part]) => {
    const inside = form.properties?.[name];
    return [name, inside ? newer(part, inside, whole) : part];
  });
  return { ...Object.fromEntries(parts), [NEWER]: { since: 'tomorrow' } };
}

/** Whose words name a kind, also where any word may stand. */
const KINDS = ['provider', 'kind', 'key', 'status', 'type', 'origin', 'platform', 'category'];

/** One like this, of a kind that nobody knows yet. */
function unknownOf(item: unknown, form: Form) {
  const unknown = strange(item, form);
  if (!isObject(unknown) || JSON.stringify(unknown) === JSON.stringify(item)) return undefined;
  return { ...unknown, ...('id' in unknown && { id: randomUUID() }) };
}

function strange(value: unknown, written: Form, name = ''): unknown {
  const ways = written.anyOf ?? written.oneOf;
  const form = ways?.find(({ type }) => type === typeof value) ?? written;
  if (typeof value === 'string')
    return form.enum || (KINDS.includes(name) && !form.pattern?.toString().includes('0-9a-f'))
      ? NEWER
      : value;
  if (!isObject(value) || !form.properties) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, part]) => [
      name,
      strange(part, form.properties?.[name] ?? {}, name),
    ]),
  );
}
