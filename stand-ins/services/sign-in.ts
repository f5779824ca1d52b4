import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import Provider, { interactionPolicy } from 'oidc-provider';
import { accountWith, SERVICE_ACCOUNTS } from './accounts.ts';
import { createMemory } from './memory.ts';

export interface ServiceClient {
  id: string;
  secret: string;
}

interface SignInOptions {
  /** Where it keeps who has signed in. */
  file: string;
  issuer: string;
  client: ServiceClient;
  /** How the client proves itself. */
  proof?: 'client_secret_post' | 'client_secret_basic';
  /** The one address that people may be sent back to. */
  returnsTo: string;
  /** What it says to a program whose access has ended, when that is not the usual. */
  refusal?: object;
  scopes: string[];
  /** With a registration, programs on people's own computers make themselves known. */
  routes: { authorization: string; token: string; registration?: string };
}

const PAGE = '/choose-account/';

/** The sign-in of one service: people choose an account or refuse, and a refresh token works once. */
export function createSignIn(options: SignInOptions) {
  const { file, issuer, client, returnsTo, scopes, routes } = options;
  const policy = interactionPolicy.base();
  const { Check, Prompt } = interactionPolicy;
  policy.add(
    new Prompt(
      { name: 'select_account', requestable: true },
      new Check('nothing_chosen', 'The person chooses each time.', ({ oidc }) =>
        oidc.result?.select_account ? Check.NO_NEED_TO_PROMPT : Check.REQUEST_PROMPT,
      ),
    ),
    0,
  );
  const memory = createMemory(file);
  const provider = new Provider(issuer, {
    adapter: memory.adapter,
    clients: [
      {
        client_id: client.id,
        client_secret: client.secret,
        redirect_uris: [returnsTo],
        grant_types: ['authorization_code', 'refresh_token'],
        token_endpoint_auth_method: options.proof ?? 'client_secret_post',
      },
    ],
    scopes: ['openid', 'email', ...scopes],
    claims: { openid: ['sub'], email: ['email'] },
    conformIdTokenClaims: false,
    routes,
    cookies: { keys: [randomBytes(16).toString('hex')] },
    features: {
      devInteractions: { enabled: false },
      resourceIndicators: { enabled: false },
      registration: { enabled: routes.registration !== undefined },
    },
    interactions: { policy, url: (_, { uid }) => PAGE + uid },
    issueRefreshToken: () => true,
    rotateRefreshToken: true,
    ttl: {
      AccessToken: 3600,
      AuthorizationCode: 60,
      Interaction: 600,
      Session: 3600,
      Grant: 86_400 * 30,
      IdToken: 3600,
      RefreshToken: 86_400 * 30,
    },
    findAccount: (_, id) => {
      const account = accountWith(id);
      return account && { accountId: id, claims: () => ({ sub: id, email: account.email }) };
    },
  });

  if (options.refusal)
    provider.use(async (context, next) => {
      await next();
      if (context.path === routes.token && context.status === 400) context.body = options.refusal;
    });

  async function choose(request: IncomingMessage, response: ServerResponse) {
    const { params } = await provider.interactionDetails(request, response);
    if (request.method !== 'POST') {
      response.setHeader('Content-Type', 'text/html; charset=utf-8');
      response.end(page(new URL(issuer).host, String(params.scope)));
      return;
    }
    const account = accountWith(new URLSearchParams(await text(request)).get('account') ?? '');
    if (!account)
      return provider.interactionFinished(request, response, { error: 'access_denied' });
    const clientId = String(params.client_id);
    const grant = new provider.Grant({ accountId: account.id, clientId });
    grant.addOIDCScope(String(params.scope));
    const grantId = await grant.save();
    return provider.interactionFinished(request, response, {
      select_account: {},
      login: { accountId: account.id },
      consent: { grantId },
    });
  }

  const answer = provider.callback();
  return {
    async handle(request: IncomingMessage, response: ServerResponse) {
      await (request.url?.startsWith(PAGE) ? choose(request, response) : answer(request, response));
    },

    /** Whose access a request carries, when it still holds and reaches that far. */
    async accountOf({ headers }: IncomingMessage, scope: string) {
      const token = await provider.AccessToken.find(headers.authorization?.slice(7) ?? '');
      return token?.scope?.split(' ').includes(scope) ? accountWith(token.accountId) : undefined;
    },

    withdraw: memory.withdraw,
  };
}

const page = (host: string, scope: string) => `<!doctype html>
<html lang="en">
  <meta charset="utf-8" />
  <meta name="viewport" content="width=device-width, initial-scale=1" />
  <title>Choose an account</title>
  <style>
    :root { color-scheme: light dark; }
    body { font: 16px/1.5 system-ui, sans-serif; max-width: 26rem; margin: 15vh auto; padding: 0 1rem; }
    button { font: inherit; display: block; width: 100%; margin: 0.5rem 0; padding: 0.75rem; }
  </style>
  <h1>Choose an account</h1>
  <p>This page stands in for ${host} on this computer. Trellane asks for: ${scope.replace(/[<&]/g, '')}</p>
  <form method="post">
    ${SERVICE_ACCOUNTS.map(({ id, name, email }) => `<button name="account" value="${id}">${name}, ${email}</button>`).join('\n    ')}
    <button name="account" value="">Cancel</button>
  </form>
</html>`;
