/*
 * Looks after the account that one person connects for themselves in one workspace: its state, the
 * start and the cancelling of a sign-in, the disconnecting, and a live check for Figma. A
 * connection is a row in connector_accounts, found by workspace, user and provider together; an
 * unfinished sign-in is a pending row in connector_attempts.
 */
import type { PersonalConnectionStatus } from '../../shared/cloud/index.ts';
import type { Database } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Sendable, Services } from '../http/route.ts';
import type { Access } from '../rights/index.ts';
import { OutsideFailure, readerOf } from './access.ts';
import { connectable, SHARED_SERVICES } from './outside-services.ts';
import { beginAttempt } from './sign-in.ts';
import { statusOf } from './workspace-accounts.ts';

interface Person {
  userId: string;
  access: Access;
}
type Provider = PersonalConnectionStatus['provider'];

const UNAVAILABLE: Record<Provider, string> = {
  figma: 'Figma connection is not available yet.',
  hotjar: 'Contentsquare sign-in is not available yet.',
};
const PATIENCE = 15_000;

/** How a person's own connection to a service stands in a workspace. */
export async function ownConnection(
  services: Services,
  person: Person,
  provider: Provider,
): Promise<Sendable<PersonalConnectionStatus>> {
  const { database, outsideClients } = services;
  // Comes first, so a service without its client is 'unavailable' even where an account is stored.
  if (!connectable(outsideClients, provider)) return { provider, status: 'unavailable' };
  const account = await ownAccount(database, person, provider);
  if (!account) return { provider, status: 'disconnected' };
  // The status is judged from the stored tokens, and the service isn't asked here. For Figma,
  // checkOwnFigma does that.
  const { tokens, label, checked_at } = account;
  return {
    provider,
    status: statusOf(services, tokens),
    account: label,
    ...(checked_at && { checkedAt: checked_at }),
  };
}

/**
 * The accounts that a workspace shares are in the same table; the condition on user_id keeps them
 * out.
 */
export const ownAccount = (database: Database, { userId, access }: Person, provider: Provider) =>
  database
    .selectFrom('connector_accounts')
    .select(['id', 'label', 'tokens', 'checked_at'])
    .where('workspace_id', '=', access.workspaceId)
    .where('user_id', '=', userId)
    .where('provider', '=', provider)
    .executeTakeFirst();

/** Answers the address at which the person signs in to the service. */
export async function connectOwn(services: Services, person: Person, provider: Provider) {
  // Refused before an attempt is begun, so none is left behind for a service that cannot be
  // reached.
  if (!connectable(services.outsideClients, provider))
    throw new Refusal(503, UNAVAILABLE[provider]);
  const { url } = await beginAttempt(services, person, { provider, isOwn: true });
  return { url };
}

/** Whoever is still at the service's sign-in page comes back in vain. */
export async function cancelOwn(
  database: Database,
  { userId, access }: Person,
  provider: Provider,
): Promise<void> {
  // Only pending attempts change, so a finished one keeps its outcome. The condition on is_own
  // spares a sign-in that the same person has begun for a shared account. With nothing pending
  // this does nothing.
  await database
    .updateTable('connector_attempts')
    .set({ status: 'cancelled', state_hash: null })
    .where('workspace_id', '=', access.workspaceId)
    .where('user_id', '=', userId)
    .where('provider', '=', provider)
    .where('is_own', '=', true)
    .where('status', '=', 'pending')
    .execute();
}

export async function disconnectOwn(
  database: Database,
  person: Person,
  provider: Provider,
): Promise<void> {
  // Must precede the deletion: a sign-in still open could otherwise finish afterwards and connect
  // the account again.
  await cancelOwn(database, person, provider);
  await database
    .deleteFrom('connector_accounts')
    .where('workspace_id', '=', person.access.workspaceId)
    .where('user_id', '=', person.userId)
    .where('provider', '=', provider)
    .execute();
}

/** Asks Figma itself whether the person's access still holds. */
export async function checkOwnFigma(services: Services, person: Person) {
  const { database } = services;
  const account = await ownAccount(database, person, 'figma');
  // Stands outside the try, because figmaRefusal would turn this refusal into advice to reconnect.
  if (!account) throw new Refusal(409, 'Connect Figma to read a design.');
  try {
    const read = readerOf(services, account.id, AbortSignal.timeout(PATIENCE));
    // The label follows the email that Figma gives now. The label and the date are written after a
    // successful answer; a failure leaves both as they were.
    const { label } = (await SHARED_SERVICES.figma?.whoAmI?.(read)) ?? account;
    await database
      .updateTable('connector_accounts')
      .set({ label, checked_at: new Date() })
      .where('id', '=', account.id)
      .execute();
  } catch (error) {
    throw figmaRefusal(error);
  }
  return ownConnection(services, person, 'figma');
}

/**
 * Returns the error to throw and doesn't throw it itself. A Refusal here comes from using the
 * stored access, so the person is told to reconnect. Of Figma's own failures, 429 and 403 get a
 * message of their own; others, such as a 500, pass unchanged.
 */
function figmaRefusal(error: unknown): unknown {
  if (error instanceof Refusal) return new Refusal(409, 'Reconnect Figma to renew your access.');
  if (!(error instanceof OutsideFailure)) return error;
  if (error.status === 429)
    return new Refusal(503, 'Figma’s request limit was reached. Try again later.');
  if (error.status === 403)
    return new Refusal(
      409,
      'Figma denied access. Check the account and file permissions, or reconnect Figma.',
    );
  return error;
}
