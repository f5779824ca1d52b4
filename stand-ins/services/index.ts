import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { certificates } from '../certificates.ts';
import type { ServiceAccount } from './accounts.ts';
import { analyticsAccounts, searchConsoleSites } from './google.ts';
import { createSignIn } from './sign-in.ts';

export { SERVICE_ACCOUNTS } from './accounts.ts';

const HOSTS = [
  'accounts.google.com',
  'oauth2.googleapis.com',
  'analyticsadmin.googleapis.com',
  'www.googleapis.com',
];
const GOOGLE_SCOPE = 'https://www.googleapis.com/auth/';

interface ServicesOptions {
  /** Everything that the server keeps. */
  folder: string;
  /** The address that the services send people back to. */
  returnsTo: string;
  /** 0 takes a free one. */
  port?: number;
}

/** What a service answers with on a bad day, instead of its lists. */
type BadDay = 'html' | 'nothing' | 'many';

/** Plays the outside services whose accounts people connect, under their real names. */
export async function startOutsideServices({ folder, returnsTo, port = 0 }: ServicesOptions) {
  const { authority, key, cert } = certificates(folder, HOSTS);
  const client = () => ({ id: 'trellane-example', secret: randomBytes(16).toString('hex') });
  const clients = { google: client() };
  const google = createSignIn({
    file: join(folder, 'google.json'),
    issuer: 'https://accounts.google.com',
    client: clients.google,
    returnsTo,
    scopes: ['analytics.readonly', 'webmasters.readonly'].map((scope) => GOOGLE_SCOPE + scope),
    routes: { authorization: '/o/oauth2/v2/auth', token: '/token' },
  });
  let badDay: BadDay | undefined;

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const address = new URL(request.url ?? '', `https://${request.headers.host}`);
    const list = async (scope: string, content: (account: ServiceAccount) => object) => {
      const account = await google.accountOf(request, GOOGLE_SCOPE + scope);
      if (!account)
        return sendJson(response, 401, { error: { code: 401, status: 'UNAUTHENTICATED' } });
      if (badDay === 'html') return void response.end('<!doctype html><title>Sorry</title>');
      if (badDay === 'nothing') return;
      sendJson(response, 200, badDay === 'many' ? manyProperties() : content(account));
    };
    switch (`${address.hostname}${address.pathname}`) {
      case 'analyticsadmin.googleapis.com/v1beta/accountSummaries':
        return list('analytics.readonly', (account) => analyticsAccounts(account, address));
      case 'www.googleapis.com/webmasters/v3/sites':
        return list('webmasters.readonly', searchConsoleSites);
      default:
        return google.handle(request, response);
    }
  }

  const server = createServer({ key, cert }, (request, response) => {
    answer(request, response).catch((error) => {
      console.error('The outside services:', error);
      if (!response.headersSent) response.writeHead(500);
      response.end();
    });
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  const place = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  return {
    names: Object.fromEntries(HOSTS.map((host) => [`${host}:443`, place])),
    authority,
    clients,
    cert,
    withdraw: google.withdraw,
    haveBadDay(day: BadDay | undefined) {
      badDay = day;
    },
    async close() {
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

function sendJson(response: ServerResponse, status: number, content: object) {
  response.writeHead(status, { 'Content-Type': 'application/json' });
  response.end(JSON.stringify(content));
}

const manyProperties = () => ({
  accountSummaries: [
    {
      displayName: 'Agency',
      propertySummaries: Array.from({ length: 10_000 }, (_, index) => ({
        property: `properties/${index}`,
        displayName: `Website ${index}`,
      })),
    },
  ],
});
