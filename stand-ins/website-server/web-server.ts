import { createReadStream, existsSync, readFileSync, realpathSync, statSync } from 'node:fs';
import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  request as requestOver,
  type Server,
  type ServerResponse,
} from 'node:http';
import { createServer as createSecureServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { extname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { pipeline } from 'node:stream/promises';
import type { Php } from './php-server.ts';
import { DATA_FILE, type SiteData } from './websites.ts';

/** A browser leads every name that ends like this to its own computer. */
const LOCAL = '.localhost';

const TYPES: Record<string, string> = {
  '.css': 'text/css',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.txt': 'text/plain; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
};

interface WebServerOptions {
  key: string;
  cert: string;
  /** The folder of the website with this host name. */
  folderOf: (host: string) => string | undefined;
  /** The PHP that answers for the website in a folder; nothing for one that has none. */
  phpOf: (folder: string) => Promise<Php> | undefined;
}

/** Serves the example websites under their own names, and to a browser under the same with ".localhost" behind. */
export async function startWebServer(options: WebServerOptions) {
  const answer =
    (scheme: 'http' | 'https') => (request: IncomingMessage, response: ServerResponse) =>
      void serve(options, scheme, request, response).catch(() => {
        if (!response.headersSent) response.writeHead(502);
        response.end('The website’s PHP does not answer.');
      });
  const plain = createServer(answer('http'));
  const secure = createSecureServer({ key: options.key, cert: options.cert }, answer('https'));
  const ports = await Promise.all([plain, secure].map(listen));
  return {
    port: ports[0] ?? 0,
    securePort: ports[1] ?? 0,
    close() {
      for (const server of [plain, secure]) {
        server.close();
        server.closeAllConnections();
      }
    },
  };
}

async function listen(server: Server): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return (server.address() as AddressInfo).port;
}

async function serve(
  { folderOf, phpOf }: WebServerOptions,
  scheme: 'http' | 'https',
  request: IncomingMessage,
  response: ServerResponse,
) {
  const asked = request.headers.host ?? '';
  const name = asked.replace(/:\d+$/, '').toLowerCase();
  const isLocal = name.endsWith(LOCAL);
  const host = isLocal ? name.slice(0, -LOCAL.length) : name;
  const folder = folderOf(host);
  if (!folder || !existsSync(folder)) {
    response.writeHead(404).end('There is no website of this name here.');
    return;
  }
  const path = decodeURIComponent(new URL(request.url ?? '/', 'http://website').pathname);
  const file = staticFile(folder, inNetwork(folder, path));
  if (file) {
    response.writeHead(200, {
      'Content-Type': TYPES[extname(file)] ?? 'application/octet-stream',
      'Content-Length': statSync(file).size,
    });
    createReadStream(file).pipe(response);
    return;
  }
  const php = await phpOf(folder);
  if (!php) {
    response
      .writeHead(path === '/' ? 200 : 404, { 'Content-Type': TYPES['.html'] })
      .end(smallPage(folder));
    return;
  }
  const names = isLocal
    ? { own: `https://${host}`, local: `http://${asked}` }
    : { own: '', local: '' };
  // A website that calls itself says which address it means.
  const meant = isLocal ? 'https' : String(request.headers['x-forwarded-proto'] ?? scheme);
  await php.serve((port) => forward({ host, port, scheme: meant, names }, request, response));
}

/** As WordPress has it written into the .htaccess of a network, whose websites have no files of their own. */
const NETWORK_RULE = '^([_0-9a-zA-Z-]+/)?(wp-(content|admin|includes).*) $2';

function inNetwork(folder: string, path: string): string {
  const rules = join(folder, '.htaccess');
  const isNetwork = existsSync(rules) && readFileSync(rules, 'utf8').includes(NETWORK_RULE);
  return isNetwork ? path.replace(/^\/[\w-]+(?=\/wp-(content|admin|includes)\/)/, '') : path;
}

/** A file that is sent as it stands; nothing for programs, hidden files and what lies elsewhere. */
function staticFile(folder: string, path: string): string | undefined {
  if (path.includes('\0') || /\/\./.test(path) || !(extname(path) in TYPES)) return undefined;
  try {
    const file = realpathSync(join(folder, path));
    return file.startsWith(`${realpathSync(folder)}/`) && statSync(file).isFile()
      ? file
      : undefined;
  } catch {
    return undefined;
  }
}

/** What stands for the pages of a website without PHP. */
function smallPage(folder: string): string {
  const text = readFileSync(join(folder, '..', DATA_FILE), 'utf8');
  const { options, posts } = JSON.parse(text) as SiteData;
  const escaped = (value = '') => value.replace(/[&<>]/g, (sign) => `&#${sign.charCodeAt(0)};`);
  const published = posts.filter(({ post_status }) => post_status === 'publish');
  return `<!doctype html><html lang="en"><title>${escaped(options.blogname)}</title>
<h1>${escaped(options.blogname)}</h1><p>${escaped(options.blogdescription)}</p>
<ul>${published.map(({ post_title }) => `<li>${escaped(post_title)}</li>`).join('')}</ul></html>`;
}

interface Way {
  host: string;
  port: number;
  scheme: string;
  /** How the website and a browser call the same address; empty where both use its own name. */
  names: { own: string; local: string };
}

async function forward(way: Way, request: IncomingMessage, response: ServerResponse) {
  const { host, port, scheme, names } = way;
  const toOwn = (text: string) => (names.own ? renamed(text, names.local, names.own) : text);
  const toLocal = (text: string) => (names.own ? renamed(text, names.own, names.local) : text);
  const sent = await buffer(request);
  const isForm = /urlencoded|json/.test(request.headers['content-type'] ?? '');
  const body = isForm ? Buffer.from(toOwn(sent.toString())) : sent;
  const headers: IncomingHttpHeaders = {
    ...request.headers,
    host,
    'x-forwarded-proto': scheme,
    'content-length': String(body.length),
    'accept-encoding': 'identity',
  };
  for (const name of ['referer', 'origin'] as const) {
    const value = headers[name];
    if (value) headers[name] = toOwn(value);
  }
  delete headers['transfer-encoding'];

  const answer = await new Promise<IncomingMessage>((resolve, reject) => {
    const { method } = request;
    requestOver(
      { host: '127.0.0.1', port, path: toOwn(request.url ?? '/'), method, headers },
      resolve,
    )
      .on('error', reject)
      .end(body);
  });
  const answered = { ...answer.headers };
  if (answered.location) answered.location = toLocal(answered.location);
  if (!names.own || !/text|json|javascript|xml/.test(answered['content-type'] ?? '')) {
    response.writeHead(answer.statusCode ?? 502, answered);
    await pipeline(answer, response);
    return;
  }
  delete answered['content-length'];
  const text = toLocal((await buffer(answer)).toString());
  response.writeHead(answer.statusCode ?? 502, answered).end(text);
}

/** Also where the address stands inside JSON or a query. */
const renamed = (text: string, from: string, to: string) =>
  text
    .replaceAll(from, to)
    .replaceAll(from.replaceAll('/', '\\/'), to.replaceAll('/', '\\/'))
    .replaceAll(encodeURIComponent(from), encodeURIComponent(to));
