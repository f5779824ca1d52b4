import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js';
import { standInFolder } from './account.ts';
import type { CodexLines, Json } from './codex-lines.ts';

type Client = Exclude<Awaited<ReturnType<OAuthClientProvider['clientInformation']>>, undefined>;
type Tokens = Exclude<Awaited<ReturnType<OAuthClientProvider['tokens']>>, undefined>;
type Access = { client?: Client; tokens?: Tokens };
interface RemoteServer {
  name: string;
  url: string;
  enabledTools: readonly string[] | undefined;
}

const file = () => join(standInFolder(), 'codex-tool-servers.json');

function keptAccess(): Record<string, Access> {
  try {
    return JSON.parse(readFileSync(file(), 'utf8'));
  } catch {
    return {};
  }
}

function keep(name: string, access: Access | undefined) {
  mkdirSync(standInFolder(), { recursive: true });
  writeFileSync(file(), JSON.stringify({ ...keptAccess(), [name]: access }), { mode: 0o600 });
}

/** `codex mcp logout`. */
export function signOutOfServer(name: string): string {
  const known = keptAccess()[name] !== undefined;
  if (known) keep(name, undefined);
  return known ? `Removed OAuth credentials for '${name}'.` : `No OAuth credentials for '${name}'.`;
}

/** Tool servers elsewhere, with Codex's own sign-in to them. A running Codex knows only the access it began with. */
export function createRemoteServers(lines: CodexLines) {
  const known = keptAccess();

  async function connected<Result>(
    { name, url }: RemoteServer,
    work: (client: import('@modelcontextprotocol/sdk/client/index.js').Client) => Promise<Result>,
  ) {
    const { Client } = await import('@modelcontextprotocol/sdk/client/index.js');
    const { StreamableHTTPClientTransport } = await import(
      '@modelcontextprotocol/sdk/client/streamableHttp.js'
    );
    const client = new Client({ name: 'codex-stand-in', version: '1.0.0' });
    const authProvider = providerFor(known[name] ?? {}, {
      save: (access) => keep(name, access),
      redirectUrl: 'http://127.0.0.1/callback',
      open: () => {},
    });
    await client.connect(new StreamableHTTPClientTransport(new URL(url), { authProvider }));
    return work(client).finally(() => client.close());
  }

  return {
    async status(server: RemoteServer) {
      const { name, enabledTools } = server;
      if (!known[name]?.tokens) return { name, authStatus: 'notLoggedIn', tools: {} };
      try {
        const { tools } = await connected(server, (client) => client.listTools());
        const enabled = tools.filter((tool) => enabledTools?.includes(tool.name) ?? true);
        return {
          name,
          authStatus: 'oAuth',
          tools: Object.fromEntries(enabled.map((tool) => [tool.name, tool])),
        };
      } catch (error) {
        return { name, authStatus: 'oAuth', tools: {}, toolsError: String(error) };
      }
    },

    call: (server: RemoteServer, tool: string, args: Json) => {
      if (!server.enabledTools?.includes(tool)) throw new Error(`unknown tool ${tool}`);
      return connected(server, (client) => client.callTool({ name: tool, arguments: args }));
    },

    /** Answers the address at which a person signs in, and tells how that ends. */
    async signIn({ name, url }: RemoteServer, threadId: string, seconds: number) {
      const { auth } = await import('@modelcontextprotocol/sdk/client/auth.js');
      const loginId = randomUUID();
      const access: Access = {};
      let authorizationUrl = '';
      const door = createServer(async (request, response) => {
        const { pathname, searchParams } = new URL(request.url ?? '', 'http://127.0.0.1');
        if (pathname !== '/callback') return void response.writeHead(404).end();
        const authorizationCode = searchParams.get('code');
        const isOwn = searchParams.get('state') === loginId;
        const success =
          isOwn && authorizationCode
            ? await auth(provider, { serverUrl: url, authorizationCode }).then(
                (result) => result === 'AUTHORIZED',
                () => false,
              )
            : false;
        if (success) keep(name, access);
        response.end(success ? 'Authentication complete. You may close this window.' : 'Failed.');
        end(success);
      });
      await new Promise<void>((resolve) => door.listen(0, '127.0.0.1', resolve));
      const { port } = door.address() as AddressInfo;
      const timer = setTimeout(() => end(false), seconds * 1000);
      const end = (success: boolean) => {
        clearTimeout(timer);
        door.close();
        lines.notify('mcpServer/oauthLogin/completed', { name, threadId, loginId, success });
      };
      const provider = providerFor(access, {
        state: loginId,
        redirectUrl: `http://127.0.0.1:${port}/callback`,
        open(address) {
          authorizationUrl = address.href;
        },
      });
      await auth(provider, { serverUrl: url });
      return { loginId, authorizationUrl };
    },
  };
}

interface SignIn {
  redirectUrl: string;
  state?: string;
  open(address: URL): void;
  save?(access: Access): void;
}

function providerFor(access: Access, { redirectUrl, state, open, save }: SignIn) {
  let verifier = '';
  return {
    redirectUrl,
    clientMetadata: {
      client_name: 'Codex',
      redirect_uris: [redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: 'none',
    },
    state: () => state ?? '',
    clientInformation: () => access.client,
    saveClientInformation(client) {
      access.client = client;
    },
    tokens: () => access.tokens,
    saveTokens(tokens) {
      access.tokens = tokens;
      save?.(access);
    },
    redirectToAuthorization: open,
    saveCodeVerifier(text) {
      verifier = text;
    },
    codeVerifier: () => verifier,
    validateResourceURL: async () => undefined,
  } satisfies OAuthClientProvider;
}
