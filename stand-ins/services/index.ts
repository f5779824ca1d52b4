/*
 * Answers for several outside services from one HTTPS server on this computer, telling them apart
 * by the Host header. `answer` handles the lists, tools and Figma's interface itself and leaves
 * the remaining paths to the sign-in of the service, which also says which account a request
 * belongs to. `haveBadDay` changes a state that all requests share, so it affects those that come
 * after it. The caller needs the returned `names`, `authority` and `clients` to reach the server,
 * trust its certificate and sign in.
 */
import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { certificates } from '../certificates.ts';
import type { ServiceAccount } from './accounts.ts';
import { addContentsquareTools } from './contentsquare.ts';
import { addFigmaTools, figmaAnswer } from './figma.ts';
import { analyticsAccounts, searchConsoleSites } from './google.ts';
import { createSignIn } from './sign-in.ts';
import { refuseTools, serveTools } from './tools.ts';

export { SERVICE_ACCOUNTS } from './accounts.ts';
export { EXAMPLE_DESIGN } from './figma.ts';
export { startGitHub } from './github/index.ts';

const GOOGLE_SCOPE = 'https://www.googleapis.com/auth/';
/**
 * Goes into the certificate and into `names`, so a new host needs an entry here as well as a case
 * in `answer`.
 */
const HOSTS = [
  'accounts.google.com',
  'oauth2.googleapis.com',
  'analyticsadmin.googleapis.com',
  'www.googleapis.com',
  'www.figma.com',
  'api.figma.com',
  'mcp.figma.com',
  'app.contentsquare.com',
  'mcp.contentsquare.com',
];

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
  // The secrets are new at each start, so the caller has to take them from the returned `clients`.
  const client = () => ({ id: 'trellane-example', secret: randomBytes(16).toString('hex') });
  const clients = { google: client(), figma: client(), contentsquare: client() };
  const google = createSignIn({
    file: join(folder, 'google.json'),
    issuer: 'https://accounts.google.com',
    client: clients.google,
    returnsTo,
    scopes: ['analytics.readonly', 'webmasters.readonly'].map((scope) => GOOGLE_SCOPE + scope),
    routes: { authorization: '/o/oauth2/v2/auth', token: '/token' },
  });
  const figma = createSignIn({
    file: join(folder, 'figma.json'),
    issuer: 'https://www.figma.com',
    client: clients.figma,
    proof: 'client_secret_basic',
    refusal: { status: 400, error: true, message: 'Invalid token' },
    returnsTo,
    scopes: ['current_user:read', 'file_content:read', 'file_metadata:read', 'mcp:connect'],
    routes: {
      authorization: '/oauth',
      token: '/v1/oauth/token',
      registration: '/v1/oauth/mcp/register',
    },
  });
  const contentsquare = createSignIn({
    file: join(folder, 'contentsquare.json'),
    issuer: 'https://app.contentsquare.com',
    client: clients.contentsquare,
    returnsTo,
    scopes: ['mcp'],
    routes: { authorization: '/authorize', token: '/token' },
  });
  let badDay: BadDay | undefined;
  // Does nothing until `haveBadDay` puts the resolver of its promise here.
  let feel = () => {};

  /** Whether a service has something else to say than usual, or nothing. */
  function isOff(response: ServerResponse) {
    // True tells the caller to stop. With 'html' the response has ended by then; with 'nothing' it
    // stays open, and the waiting client is left to give up.
    if (badDay === 'html') response.end('<!doctype html><title>Sorry</title>');
    if (badDay === 'nothing') feel();
    return badDay === 'html' || badDay === 'nothing';
  }

  // The order matters: exact host and path first, then whole hosts, then what is left for Figma's
  // sign-in.
  async function answer(request: IncomingMessage, response: ServerResponse) {
    const address = new URL(request.url ?? '', `https://${request.headers.host}`);
    // Looks at the access before the bad day, so a request without a valid one gets its 401 even
    // then.
    const list = async (scope: string, content: (account: ServiceAccount) => object) => {
      const account = await google.accountOf(request, GOOGLE_SCOPE + scope);
      if (!account)
        return sendJson(response, 401, { error: { code: 401, status: 'UNAUTHENTICATED' } });
      if (isOff(response)) return;
      // 'many' replaces the content of either list, whichever scope was asked.
      sendJson(response, 200, badDay === 'many' ? manyProperties() : content(account));
    };
    // Leaves the trading and renewing of tokens unanswered too, before any sign-in sees the
    // request.
    if (badDay === 'nothing' && address.pathname.endsWith('/token')) return feel();
    // `hostname` leaves out the port, so a Host header with one still matches.
    switch (`${address.hostname}${address.pathname}`) {
      case 'analyticsadmin.googleapis.com/v1beta/accountSummaries':
        return list('analytics.readonly', (account) => analyticsAccounts(account, address));
      case 'www.googleapis.com/webmasters/v3/sites':
        return list('webmasters.readonly', searchConsoleSites);
      case 'mcp.figma.com/.well-known/oauth-protected-resource':
        return sendJson(response, 200, FIGMA_TOOLS);
      case 'www.figma.com/.well-known/oauth-authorization-server':
        return sendJson(response, 200, FIGMA_SIGN_IN);
      case 'mcp.figma.com/mcp': {
        const account = await figma.accountOf(request, 'mcp:connect');
        return account
          ? serveTools(request, response, addFigmaTools(account))
          : refuseTools(request, response);
      }
      case 'mcp.contentsquare.com/mcp': {
        const account = await contentsquare.accountOf(request, 'mcp');
        // Here the bad day comes before the refusal, so it also meets requests without an account.
        // Figma's tools above do not take part in it.
        if (isOff(response)) return;
        return account
          ? serveTools(request, response, addContentsquareTools(account))
          : refuseTools(request, response);
      }
    }
    if (address.hostname === 'app.contentsquare.com')
      return contentsquare.handle(request, response);
    // Whatever has matched no case and is not Figma's goes to Google's sign-in.
    if (!address.hostname.endsWith('figma.com')) return google.handle(request, response);
    // The person's own data and the files share one access check; other paths on these hosts
    // belong to the sign-in.
    if (/^\/v1\/(?:me|files\/)/.test(address.pathname)) {
      const account = await figma.accountOf(request, 'current_user:read');
      if (isOff(response)) return;
      const { status, body } = account
        ? figmaAnswer(account, address)
        : { status: 403, body: { status: 403, err: 'Token expired' } };
      return sendJson(response, status, body);
    }
    // People and their programs come by different doors to the same sign-in.
    request.url = request.url
      ?.replace(/^\/oauth\/mcp/, '/oauth')
      .replace(/^\/v1\/oauth\/refresh/, '/v1/oauth/token');
    // By now `/oauth/mcp` has become `/oauth` and `/v1/oauth/refresh` has become
    // `/v1/oauth/token`, the routes given to `createSignIn`. The patterns hold at the start of the
    // path, so `/v1/oauth/mcp/register` stays as it is.
    return figma.handle(request, response);
  }

  const server = createServer({ key, cert }, (request, response) => {
    // Nobody awaits `answer`, so its failures are caught here. Once headers are out the status can
    // no longer change, and ending the response is all that remains.
    answer(request, response).catch((error) => {
      console.error('The outside services:', error);
      if (!response.headersSent) response.writeHead(500);
      response.end();
    });
  });
  // Rejects if the port cannot be had, instead of leaving the start waiting.
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', resolve);
  });
  const place = `127.0.0.1:${(server.address() as AddressInfo).port}`;
  // `names` maps each host with port 443 to the address where this server really listens, for a
  // client that resolves names by such a table.
  return {
    names: Object.fromEntries(HOSTS.map((host) => [`${host}:443`, place])),
    authority,
    clients,
    cert,
    /** The person takes every access of this account back, as on the services' own pages for that. */
    withdraw(accountId: string) {
      // All three are asked, as the id alone does not say whose account it is.
      for (const service of [google, figma, contentsquare]) service.withdraw(accountId);
    },
    /** Resolves when somebody has waited for an answer in vain. */
    haveBadDay(day: BadDay | undefined): Promise<void> {
      badDay = day;
      // The promise runs its function at once, so `feel` is in place before the caller gets the
      // promise back. A later call replaces it, and an earlier promise that is still waiting then
      // never resolves. Passing undefined ends the bad day.
      return new Promise((resolve) => {
        feel = resolve;
      });
    },
    async close() {
      // Requests left without an answer keep their connections open, and `close` would wait for
      // them.
      server.closeAllConnections();
      await new Promise((resolve) => server.close(resolve));
    },
  };
}

/**
 * Tells a program that was refused at the tools where to sign in: it names the issuer, whose own
 * description follows below.
 */
const FIGMA_TOOLS = {
  resource: 'https://mcp.figma.com/mcp',
  authorization_servers: ['https://www.figma.com'],
  scopes_supported: ['mcp:connect'],
};
/**
 * The authorization address is the programs' door, `/oauth/mcp`, which `answer` turns into the
 * common route.
 */
const FIGMA_SIGN_IN = {
  issuer: 'https://www.figma.com',
  authorization_endpoint: 'https://www.figma.com/oauth/mcp',
  token_endpoint: 'https://api.figma.com/v1/oauth/token',
  registration_endpoint: 'https://api.figma.com/v1/oauth/mcp/register',
  response_types_supported: ['code'],
  grant_types_supported: ['authorization_code', 'refresh_token'],
  code_challenge_methods_supported: ['S256'],
  token_endpoint_auth_methods_supported: ['none'],
  scopes_supported: ['mcp:connect'],
};

function sendJson(response: ServerResponse, status: number, content: object) {
  response.writeHead(status, { 'Content-Type': 'application/json' });
  response.end(JSON.stringify(content));
}

/**
 * One account with 10,000 properties and no `nextPageToken`, so everything comes in a single large
 * answer.
 */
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
