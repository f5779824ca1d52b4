/*
 * Takes a person through an authorization code sign-in with PKCE at an outside service and keeps
 * the account that comes of it. The row in connector_attempts carries the state between requests:
 * state_hash holds the hash of the state at first, null while the outside service is being asked,
 * and then the hash of the key that confirms the account. Coming back and confirming are therefore
 * two steps, and the sealed tokens wait in signed_in between them. Both steps run under one lock
 * per attempt, which readAttempt also looks at to tell running work from work that was cut off.
 */
import { randomUUID } from 'node:crypto';
import {
  authorizationCodeGrantRequest,
  calculatePKCECodeChallenge,
  generateRandomCodeVerifier,
  generateRandomState,
  getValidatedIdTokenClaims,
  processAuthorizationCodeResponse,
  validateAuthResponse,
} from 'oauth4webapi';
import { z } from 'zod';
import { hashOf } from '../../shared/hash.ts';
import { alone, isUnderWay } from '../base/one-at-a-time.ts';
import { type Database, type Row, transaction } from '../database/index.ts';
import { notFound, Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { type Access, readAccess } from '../rights/index.ts';
import { sealedTokens, tokensFrom } from './access.ts';
import { connectable, SHARED_SERVICES } from './outside-services.ts';

type Attempt = Row<'connector_attempts'>;
type Outcome = Pick<Attempt, 'status'> & Partial<Pick<Attempt, 'code' | 'label'>>;

/** Where the outside services send people back to. */
export const RETURN_PAGE = '/connector-sign-in';
/**
 * Ten minutes for the whole way. The confirmation gets no fresh time, since expires_at stays as it
 * was set at the beginning.
 */
const LIFE = 10 * 60_000;
/**
 * A row outlives its expiry by at least a day, so that its ending can still be read. Once it is
 * deleted, readAttempt answers that there is no such sign-in.
 */
const KEPT = 24 * 60 * 60_000;
/**
 * Twenty seconds for all requests of one exchange together, because they share one signal.
 */
const PATIENCE = 20_000;

export const unknownConnector = () =>
  new Refusal(400, 'Choose an available connector.', 'unknown_connector');

interface Person {
  userId: string;
  access: Access;
}

/** Answers the address at which somebody adds an account for the workspace, or connects one again. */
export async function beginSignIn(
  services: Services,
  person: Person,
  { provider, accountId }: { provider: string; accountId: string | undefined },
): Promise<{ attemptId: string; url: string }> {
  // Looks at own keys alone, so that an inherited name such as "constructor" does not pass for a
  // provider.
  if (!Object.hasOwn(SHARED_SERVICES, provider)) throw unknownConnector();
  const account = accountId
    ? await services.database
        .selectFrom('shared_accounts')
        .select(['id', 'label', 'revision'])
        .where('id', '=', accountId)
        .where('workspace_id', '=', person.access.workspaceId)
        .where('provider', '=', provider)
        .executeTakeFirst()
    : undefined;
  // Without this refusal, an unknown id would go on as if a new account were to be added.
  if (accountId && !account) throw new Refusal(404, 'Choose the account to reconnect.');
  return beginAttempt(services, person, { provider, account, isOwn: false });
}

interface Aim {
  provider: string;
  /** The one to be connected again. */
  account?: Pick<Row<'connector_accounts'>, 'id' | 'label' | 'revision'> | undefined;
  /** For the person alone. */
  isOwn: boolean;
}

/**
 * The plain state leaves in the address alone and is kept as a hash. The verifier is sealed and
 * not hashed, because the exchange needs its text again.
 */
export async function beginAttempt(
  services: Services,
  { userId, access }: Person,
  { provider, account, isOwn }: Aim,
): Promise<{ attemptId: string; url: string }> {
  const { database, origin, outsideClients, secrets } = services;
  const outside = connectable(outsideClients, provider);
  if (!outside) throw unknownConnector();
  const id = randomUUID();
  // The id in front tells which attempt is meant, and so which lock to take, before the database
  // is asked. The random part after the dot is what nobody can guess.
  const state = `${id}.${generateRandomState()}`;
  const verifier = generateRandomCodeVerifier();
  // Each beginning clears away old attempts, whoever they belong to.
  await database
    .deleteFrom('connector_attempts')
    .where('expires_at', '<', new Date(Date.now() - KEPT))
    .execute();
  await database
    .insertInto('connector_attempts')
    .values({
      id,
      workspace_id: access.workspaceId,
      user_id: userId,
      provider,
      account_id: account?.id ?? null,
      account_revision: account?.revision ?? null,
      state_hash: hashOf(state),
      verifier: secrets.seal(verifier),
      expires_at: new Date(Date.now() + LIFE),
      is_own: isOwn,
    })
    .execute();

  const url = new URL(outside.server.authorization_endpoint ?? '');
  // Later entries win, so the service's own parameters can replace those above them. The
  // redirect_uri has to be the same text again when the code is exchanged.
  url.search = new URLSearchParams({
    client_id: outside.own.client_id,
    redirect_uri: origin + RETURN_PAGE,
    response_type: 'code',
    scope: outside.scope,
    state,
    code_challenge: await calculatePKCECodeChallenge(verifier),
    code_challenge_method: 'S256',
    ...outside.parameters,
    ...(account && { login_hint: account.label }),
  }).toString();
  return { attemptId: id, url: url.href };
}

/** How a sign-in stands, for whoever began it. */
export async function readAttempt(
  database: Database,
  { id, userId }: { id: string; userId: string },
) {
  const read = async () => {
    const attempt = await database
      .selectFrom('connector_attempts')
      .select(['status', 'state_hash', 'code', 'label', 'expires_at'])
      .where('id', '=', id)
      .where('user_id', '=', userId)
      .executeTakeFirst();
    // An attempt of somebody else looks just like one that does not exist.
    if (!attempt) throw notFound('sign-in');
    // The state has been used up and there is no key yet, so an answer is being worked on, or was
    // when the work broke off.
    return { ...attempt, isFinishing: attempt.status === 'pending' && !attempt.state_hash };
  };
  let attempt = await read();
  const isUndisturbed = !attempt.isFinishing || (await isUnderWay(database, endOf(id)));
  // It may have ended since it was read.
  if (!isUndisturbed) attempt = await read();
  // These may be the values of the second read. If a key or an ending has been written since the
  // first, isFinishing is false by now and the attempt does not count as cut off.
  const { status, code, label, expires_at, isFinishing } = attempt;
  // Expiry is worked out when reading and not written to the row. With expires_at at 12:00, a read
  // at 12:01 says "expired" if nobody has come back, but still "pending" if the answer is being
  // worked on.
  const isOver = status === 'pending' && !isFinishing && expires_at < new Date();
  // Whoever had just come back when the service ended cannot come back again.
  const isCutOff = isFinishing && !isUndisturbed;
  return {
    status: isCutOff ? ('failed' as const) : isOver ? ('expired' as const) : status,
    ...(code && { code }),
    ...(label && { account: { label } }),
  };
}

/**
 * Clearing the hash voids the link and the key alike. Work that is already under way notices
 * through the status, which is no longer pending when it wants to write.
 */
export const cancelAttempt = (database: Database, { id, userId }: { id: string; userId: string }) =>
  database
    .updateTable('connector_attempts')
    .set({ status: 'cancelled', state_hash: null })
    .where('id', '=', id)
    .where('user_id', '=', userId)
    .where('status', '=', 'pending')
    .execute();

/**
 * The name of the lock. Whoever works on an attempt and whoever asks about it must use the same
 * one, or running work would look cut off.
 */
const endOf = (attemptId: string) => `sign-in ${attemptId}`;

/** How an attempt has ended, also for whoever loads the page again. */
const endingOf = (database: Database, id: string) =>
  database
    .selectFrom('connector_attempts')
    .select(['status', 'label', 'workspace_id'])
    .where('id', '=', id)
    .where('status', '!=', 'pending')
    .executeTakeFirst();

/** What somebody is asked who has come back. Only they know the key of their answer. */
interface Question {
  /**
   * Given out here in plain text. The row has its hash alone, so it cannot be told a second time.
   */
  key: string;
  account: string;
  attempt: Pick<Attempt, 'workspace_id' | 'user_id' | 'is_own'>;
}

/**
 * Somebody comes back from an outside service with this address. Its state says whose attempt it is, and counts once. Whoever
 * began it may have sent the link on, so the account belongs to nobody yet. Answers nothing where there is no attempt.
 */
export async function returnFrom(
  services: Services,
  address: URL,
): Promise<Question | Awaited<ReturnType<typeof endingOf>>> {
  const state = address.searchParams.get('state') ?? '';
  const id = attemptNamed(state);
  if (!id) return undefined;
  // The lock is taken before the state is used up. The other way round, a reader in between would
  // find a finishing attempt without a lock and call it failed.
  const asked = await alone(services.database, endOf(id), () => receive(services, address, state));
  // Loading the page again finds the state used up and gets no question, but the ending, or
  // nothing as long as the attempt is pending.
  return asked?.result ?? endingOf(services.database, id);
}

/** Whoever was asked has said yes. */
export async function confirmSignIn(services: Services, key: string) {
  const { database, secrets } = services;
  const id = attemptNamed(key);
  if (!id) return undefined;
  await alone(database, endOf(id), async () => {
    const attempt = await waitingFor(database, key).selectAll().executeTakeFirst();
    // The state of an attempt that nobody has come back to would match as well, but its signed_in
    // is still empty, so it confirms nothing.
    const text = attempt?.signed_in && secrets.open(attempt.signed_in);
    if (!text) return;
    const outcome = await keepAccount(database, attempt, JSON.parse(text));
    // A connected attempt has been ended inside the transaction of keepAccount. The other outcomes
    // are written here, and an attempt cancelled in the meantime stays as it is.
    if (outcome.status !== 'connected') await end(database, attempt, outcome);
  });
  return endingOf(database, id);
}

/** Both the state of an attempt and the key of its answer begin with its id. */
function attemptNamed(text: string) {
  // A text of a UUID, a dot and random characters gives the UUID. Anything that does not begin so
  // gives undefined, and callers stop before taking a lock.
  const [id = ''] = text.split('.');
  return z.uuid().safeParse(id).success ? id : undefined;
}

/**
 * A row whose state_hash is null matches no secret, because a comparison with null is not true in
 * SQL.
 */
const waitingFor = (database: Database, secret: string) =>
  database
    .selectFrom('connector_attempts')
    .where('state_hash', '=', hashOf(secret))
    .where('status', '=', 'pending')
    .where('expires_at', '>', new Date());

/**
 * The first ending stays, since a row that is no longer pending is not touched. The sealed tokens
 * go with it.
 */
const end = (database: Database, { id }: Attempt, outcome: Outcome) =>
  database
    .updateTable('connector_attempts')
    .set({ ...outcome, signed_in: null })
    .where('id', '=', id)
    .where('status', '=', 'pending')
    .execute();

async function receive(
  services: Services,
  address: URL,
  state: string,
): Promise<Question | undefined> {
  const { database, secrets } = services;
  // Finding the state and using it up are one statement, so of two people with the same address
  // one at most gets the row. The condition on signed_in keeps the later key, whose hash stands in
  // the same column, from passing for a state.
  const attempt = await database
    .updateTable('connector_attempts')
    .set({ state_hash: null })
    .where('state_hash', '=', hashOf(state))
    .where('signed_in', 'is', null)
    .where('status', '=', 'pending')
    .where('expires_at', '>', new Date())
    .returningAll()
    .executeTakeFirst();
  if (!attempt) return undefined;
  // The state cannot be used again, so an error has to end the attempt here. Otherwise it would
  // stay pending with nothing that could bring it further.
  const signedIn = await accountBehind(services, attempt, address, state).catch(
    (error): Outcome => {
      console.error(`Sign-in to ${attempt.provider}:`, error instanceof Error ? error.message : '');
      return { status: 'failed' };
    },
  );
  if ('status' in signedIn) {
    await end(database, attempt, signedIn);
    return undefined;
  }
  const key = `${attempt.id}.${generateRandomState()}`;
  // Key and tokens are written together, and only while the attempt is pending. If it was
  // cancelled while the outside service was being asked, no row matches, nobody is asked, and
  // returnFrom tells the ending instead.
  const asked = await database
    .updateTable('connector_attempts')
    .set({ state_hash: hashOf(key), signed_in: secrets.seal(JSON.stringify(signedIn)) })
    .where('id', '=', attempt.id)
    .where('status', '=', 'pending')
    .returning('id')
    .executeTakeFirst();
  return asked && { key, account: signedIn.label, attempt };
}

async function accountBehind(
  services: Services,
  attempt: Attempt,
  address: URL,
  state: string,
): Promise<Outcome | SignedIn> {
  // The person said no at the outside service. Other errors in the address make
  // validateAuthResponse throw, and the attempt ends as failed.
  if (address.searchParams.get('error') === 'access_denied') return { status: 'cancelled' };
  const outside = connectable(services.outsideClients, attempt.provider);
  if (!outside) return { status: 'failed' };
  const { server, own, proof } = outside;
  const verifier = services.secrets.open(attempt.verifier);
  if (!verifier) return { status: 'failed' };
  const signal = AbortSignal.timeout(PATIENCE);
  // The state is compared with the one from the same address here. What ties it to an attempt is
  // the hash that receive has looked up.
  const response = await authorizationCodeGrantRequest(
    server,
    own,
    proof,
    validateAuthResponse(server, own, address, state),
    services.origin + RETURN_PAGE,
    verifier,
    { signal },
  );
  const answer = await processAuthorizationCodeResponse(server, own, response);
  const read = async (place: string) =>
    (
      await fetch(place, { headers: { Authorization: `Bearer ${answer.access_token}` }, signal })
    ).json();
  const claims = getValidatedIdTokenClaims(answer);
  // A service with its own way of telling who signed in comes first, and the claims of the ID
  // token stand in where it gives nothing. If neither yields both a subject and a label, the
  // attempt fails.
  const { subject, label } = (await outside.whoAmI?.(read)) ?? {
    subject: claims?.sub ?? '',
    label: String(claims?.email ?? ''),
  };
  if (!subject || !label) return { status: 'failed' };
  return { subject, label, tokens: sealedTokens(services, tokensFrom(answer)) };
}

interface SignedIn {
  /**
   * Decides whether two sign-ins mean the same account. The label is for people and may change
   * from one sign-in to the next.
   */
  subject: string;
  label: string;
  tokens: string;
}

/** The account and the end of the attempt are kept together, or neither is. */
const keepAccount = (database: Database, attempt: Attempt, account: SignedIn) =>
  transaction(database, async (open): Promise<Outcome> => {
    const ofAttempt = open.selectFrom('connector_attempts').where('id', '=', attempt.id);
    // Locks the row until the transaction ends. A cancellation that comes now has to wait, and
    // then finds the attempt ended.
    const waits = await ofAttempt
      .select('id')
      .where('status', '=', 'pending')
      .forUpdate()
      .executeTakeFirst();
    if (!waits) return { status: 'cancelled' };
    // Rights are read anew, since they may have changed between the beginning and the
    // confirmation.
    const access = await readAccess(open, attempt.workspace_id, attempt.user_id);
    if (attempt.is_own && (!access || access.shared)) return { status: 'failed' };
    if (!attempt.is_own && !access?.connects) return { status: 'failed', code: 'manager_required' };
    const fault = attempt.account_id
      ? await connectAgain(open, attempt, account)
      : await (attempt.is_own ? connectOwn : addAccount)(open, attempt, account);
    // Returning commits the transaction, which is harmless because a fault is reported before
    // anything has been written.
    if (fault) return { status: 'failed', code: fault };
    const outcome = { status: 'connected' as const, label: account.label };
    await open
      .updateTable('connector_attempts')
      .set({ ...outcome, signed_in: null })
      .where('id', '=', attempt.id)
      .execute();
    return outcome;
  });

/** An account that is there already is connected again. */
async function addAccount(
  open: Database,
  { workspace_id, provider }: Attempt,
  { subject, label, tokens }: SignedIn,
): Promise<undefined> {
  const access = { label, tokens, connected_at: new Date() };
  // The condition on user_id belongs to the conflict, so an account that somebody has for
  // themselves is not overwritten. A known account goes from revision 3 to 4, for example, and
  // whoever still holds 3 can neither disconnect nor reconnect it.
  await open
    .insertInto('connector_accounts')
    .values({ workspace_id, provider, subject, ...access })
    .onConflict((conflict) =>
      conflict
        .columns(['workspace_id', 'provider', 'subject'])
        .where('user_id', 'is', null)
        .doUpdateSet((known) => ({
          ...access,
          revision: known('connector_accounts.revision', '+', 1),
        })),
    )
    .execute();
}

/** A person has one account of a service for themselves. */
async function connectOwn(
  open: Database,
  { workspace_id, provider, user_id }: Attempt,
  account: SignedIn,
): Promise<undefined> {
  // Contains the subject, so signing in to a different account replaces the former one instead of
  // being refused.
  const access = { ...account, connected_at: new Date(), checked_at: new Date() };
  await open
    .insertInto('connector_accounts')
    .values({ workspace_id, provider, user_id, ...access })
    .onConflict((conflict) =>
      conflict
        .columns(['workspace_id', 'user_id', 'provider'])
        .where('user_id', 'is not', null)
        .doUpdateSet(access),
    )
    .execute();
}

async function connectAgain(
  open: Database,
  { account_id, account_revision }: Attempt,
  { subject, label, tokens }: SignedIn,
): Promise<'account_changed' | 'different_account' | undefined> {
  // Locked, so that the revision cannot move between the comparison and the update.
  const account = await open
    .selectFrom('connector_accounts')
    .select(['id', 'subject', 'revision'])
    .where('id', '=', account_id)
    .forUpdate()
    .executeTakeFirst();
  // An account that has been removed counts as changed, too.
  if (account?.revision !== account_revision || !account) return 'account_changed';
  // Websites refer to the account by its id and would otherwise find themselves using a different
  // one.
  if (account.subject !== subject) return 'different_account';
  await open
    .updateTable('connector_accounts')
    .set({ label, tokens, connected_at: new Date(), revision: account.revision + 1 })
    .where('id', '=', account.id)
    .execute();
}
