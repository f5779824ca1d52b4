import {
  processRefreshTokenResponse,
  ResponseBodyError,
  refreshTokenGrantRequest,
  type TokenEndpointResponse,
} from 'oauth4webapi';
import { inTurn } from '../base/one-at-a-time.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { connectable, type ReadOutside, SHARED_SERVICES } from './outside-services.ts';

/** What an account gives us access with. */
interface Tokens {
  access: string;
  refresh: string | undefined;
  endsAt: number;
}

const HOUR = 3600;
/** An access that ends this soon could end on the way. */
const SOON = 60_000;

export const needsReconnect = () =>
  new Refusal(
    409,
    'Reconnect this account in Connectors to load its properties.',
    'account_reconnect',
  );

export const tokensFrom = (answer: TokenEndpointResponse, former?: Tokens): Tokens => ({
  access: answer.access_token,
  refresh: answer.refresh_token ?? former?.refresh,
  endsAt: Date.now() + (answer.expires_in ?? HOUR) * 1000,
});

export const sealedTokens = ({ secrets }: Services, tokens: Tokens) =>
  secrets.seal(JSON.stringify(tokens));

/** An outside service has refused a request for a reason of its own. */
export class OutsideFailure extends Error {
  readonly status: number;

  constructor(address: string | URL, status: number) {
    super(`${new URL(address).host} answered ${status}.`);
    this.status = status;
  }
}

/**
 * Fetches from an outside service in the name of an account. When the service has ended the account's access, this is
 * where it is noticed: the account waits to be connected again from then on.
 */
export const fetcherOf =
  (services: Services, accountId: string) =>
  async (address: string | URL, request: RequestInit = {}): Promise<Response> => {
    const send = (token: string, place = address) => {
      const headers = new Headers(request.headers);
      headers.set('Authorization', `Bearer ${token}`);
      return fetch(place, { ...request, headers });
    };
    const { access, endsAt, provider } = await openTokens(services, accountId);
    const openToAll = SHARED_SERVICES[provider]?.openToAll;
    const refuses = async ({ status }: Response, used: string) =>
      status === 401 ||
      (status === 403 && openToAll !== undefined && (await send(used, openToAll)).status === 403);
    const token = endsAt - SOON > Date.now() ? access : await renewed(services, accountId, access);
    const response = await send(token);
    if (!(await refuses(response, token))) return response;
    const next = await renewed(services, accountId, token);
    const second = await send(next);
    if (!(await refuses(second, next))) return second;
    await forgetTokens(services, accountId, next);
    throw needsReconnect();
  };

export const readerOf = (
  services: Services,
  accountId: string,
  signal: AbortSignal,
): ReadOutside => {
  const fetchOutside = fetcherOf(services, accountId);
  return async (address) => {
    const response = await fetchOutside(address, { signal });
    if (!response.ok) throw new OutsideFailure(address, response.status);
    return response.json();
  };
};

/** Where a refresh token works once, a second renewal at the same time would end the access. */
const renewed = (services: Services, accountId: string, ended: string) =>
  inTurn(services.database, `access of account ${accountId}`, () =>
    renew(services, accountId, ended),
  );

async function renew(services: Services, accountId: string, ended: string): Promise<string> {
  const tokens = await openTokens(services, accountId);
  // Somebody else has renewed it, or connected the account again.
  if (tokens.access !== ended) return tokens.access;
  const outside = connectable(services.outsideClients, tokens.provider);
  if (!outside) throw new Error('This service has no client for the account.');
  if (!tokens.refresh) {
    await forgetTokens(services, accountId, ended);
    throw needsReconnect();
  }
  const { own, proof, server, renewal = server.token_endpoint } = outside;
  const renewing = { ...server, ...(renewal && { token_endpoint: renewal }) };
  let status: number | undefined;
  try {
    // Not for the caller's patience: an answer that nobody waited for would cost the access.
    const response = await refreshTokenGrantRequest(renewing, own, proof, tokens.refresh, {
      signal: AbortSignal.timeout(20_000),
    });
    status = response.status;
    const next = tokensFrom(await processRefreshTokenResponse(renewing, own, response), tokens);
    await services.database
      .updateTable('connector_accounts')
      .set({ tokens: sealedTokens(services, next) })
      .where('id', '=', accountId)
      .where('tokens', '=', tokens.sealed)
      .execute();
    return next.access;
  } catch (error) {
    // Figma says it in words of its own.
    const hasEnded =
      error instanceof ResponseBodyError ? error.error === 'invalid_grant' : status === 400;
    if (!hasEnded) throw error;
    await forgetTokens(services, accountId, ended);
    throw needsReconnect();
  }
}

async function openTokens({ database, secrets }: Services, accountId: string) {
  const account = await database
    .selectFrom('connector_accounts')
    .select(['provider', 'tokens'])
    .where('id', '=', accountId)
    .executeTakeFirst();
  if (!account) throw new Refusal(404, 'This account is no longer connected.', 'account_not_found');
  const { provider, tokens: sealed } = account;
  const tokens = sealed && secrets.open(sealed);
  if (!tokens) throw needsReconnect();
  return { ...(JSON.parse(tokens) as Tokens), provider, sealed };
}

/** Only while they are those that were refused: the person may just have connected the account again. */
async function forgetTokens(services: Services, accountId: string, refused: string) {
  const { access, sealed } = await openTokens(services, accountId);
  if (access !== refused) return;
  await services.database
    .updateTable('connector_accounts')
    .set({ tokens: null })
    .where('id', '=', accountId)
    .where('tokens', '=', sealed)
    .execute();
}
