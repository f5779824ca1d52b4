import { randomUUID } from 'node:crypto';
import type { User, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { SUPPORT_ADDRESS } from '../../shared/product.ts';
import { inTurn } from '../base/one-at-a-time.ts';
import { type Database, transaction } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Sendable, Services } from '../http/route.ts';
import { keepMessage } from '../support/index.ts';
import { invite } from './invitations.ts';

const CASE = 60 * 60_000;
const SHOWN_ACTIVITY = 20;

/** Only who has proved that the address is theirs acts for support. */
const supportAccount = (database: Database) =>
  database
    .selectFrom('users')
    .select('id')
    .where('email', '=', SUPPORT_ADDRESS)
    .where('email_verified', '=', true);

async function demandSupportAccount(database: Database, userId: string) {
  const account = await supportAccount(database).where('id', '=', userId).executeTakeFirst();
  if (!account) throw new Refusal(403, 'Only the support account prepares workspaces for clients.');
}

interface Draft {
  operationId: string;
  name: string;
  ownerEmail: string;
}

/** Begins a workspace for a client. Sent again, the same operation answers the one that it has made. */
export async function prepareWorkspace(database: Database, userId: string, draft: Draft) {
  await demandSupportAccount(database, userId);
  return transaction(database, async (open) => {
    // One after the other, so that the second finds what the first has made.
    await open.selectFrom('users').select('id').where('id', '=', userId).forUpdate().execute();
    const known = await open
      .selectFrom('prepared_workspaces')
      .select('workspace_id')
      .where('operation_id', '=', draft.operationId)
      .executeTakeFirst();
    if (known) return known.workspace_id;
    const { id } = await open
      .insertInto('workspaces')
      .values({ name: draft.name })
      .returning('id')
      .executeTakeFirstOrThrow();
    await open
      .insertInto('members')
      .values({ workspace_id: id, user_id: userId, role: 'support' })
      .execute();
    await open
      .insertInto('prepared_workspaces')
      .values({
        workspace_id: id,
        operation_id: draft.operationId,
        owner_email: draft.ownerEmail,
      })
      .execute();
    return id;
  });
}

const unclaimed = (database: Database, workspace: string) =>
  database
    .selectFrom('prepared_workspaces')
    .selectAll()
    .where('workspace_id', '=', workspace)
    .where('claimed_at', 'is', null)
    .executeTakeFirst();

export const isPrepared = async (database: Database, workspace: string) =>
  (await database
    .selectFrom('prepared_workspaces')
    .select('workspace_id')
    .where('workspace_id', '=', workspace)
    .executeTakeFirst()) !== undefined;

const notPrepared = () =>
  new Refusal(403, 'This workspace is not being prepared for a client any more.');

/** A proven clone of a studied website shows that the client will find everything in order. */
export async function reviewPreparation(database: Database, workspace: string, siteId: string) {
  if (!(await unclaimed(database, workspace))) throw notPrepared();
  const studied = await database
    .selectFrom('websites')
    .select('id')
    .where('id', '=', siteId)
    .where('workspace_id', '=', workspace)
    .where('study_revision', 'is not', null)
    .executeTakeFirst();
  if (!studied)
    throw new Refusal(409, 'Finish the study of this website before verifying its preparation.');
  await database
    .updateTable('prepared_workspaces')
    .set({ reviewed_at: new Date() })
    .where('workspace_id', '=', workspace)
    .execute();
}

type Inviting = Pick<Services, 'database' | 'origin' | 'deliver'>;

/**
 * One person at a time decides whose the workspace becomes: support, which invites a client or corrects their address, or
 * the client, who claims it meanwhile.
 */
export const decideOwner = <Result>(
  database: Database,
  workspace: string,
  decide: () => Promise<Result>,
) => inTurn(database, `owner of workspace ${workspace}`, decide);

/** Invites the client to own the workspace. The link is answered only when no mail has brought it. */
export const inviteOwner = (services: Inviting, workspace: string) =>
  decideOwner(services.database, workspace, async () => {
    const prepared = await unclaimed(services.database, workspace);
    if (!prepared) throw notPrepared();
    if (!prepared.reviewed_at)
      throw new Refusal(409, 'Verify the client preparation before inviting the owner.');
    const { url = '', delivery } = await invite(services, {
      workspaceId: workspace,
      email: prepared.owner_email,
      role: 'owner',
    });
    return { delivery, url };
  });

/** The client has another address than was typed. What was sent to that one lets nobody in. */
export const correctOwner = (database: Database, workspace: string, ownerEmail: string) =>
  decideOwner(database, workspace, () =>
    transaction(database, async (open) => {
      await revokeOwnerInvitation(open, workspace);
      await open
        .updateTable('prepared_workspaces')
        .set({ owner_email: ownerEmail })
        .where('workspace_id', '=', workspace)
        .execute();
    }),
  );

export async function revokeOwnerInvitation(database: Database, workspace: string) {
  if (!(await unclaimed(database, workspace))) throw notPrepared();
  await database
    .deleteFrom('invitations')
    .where('workspace_id', '=', workspace)
    .where('role', '=', 'owner')
    .where('used_by', 'is', null)
    .execute();
}

/**
 * From now on the workspace is the client's, and support gets in only when they say so. Answers false where it was meant
 * for another address by then. One that nobody has prepared is its owner's from the beginning.
 */
export async function claimed(open: Database, workspace: string, ownerEmail: string) {
  const prepared = await open
    .updateTable('prepared_workspaces')
    .set({ claimed_at: new Date(), support_until: null })
    .where('workspace_id', '=', workspace)
    .returning('owner_email')
    .executeTakeFirst();
  return !prepared || prepared.owner_email === ownerEmail;
}

/** Lets the support account in for an hour, or ends that at once. */
export const changeSupportCase = (
  database: Database,
  workspace: string,
  { owner, reason }: { owner: User; reason: string | null },
) =>
  transaction(database, async (open) => {
    const known = await open
      .selectFrom('prepared_workspaces')
      .select('workspace_id')
      .where('workspace_id', '=', workspace)
      .where('claimed_at', 'is not', null)
      .executeTakeFirst();
    if (!known) throw new Refusal(403, 'Support cases belong to workspaces that were prepared.');
    // Before the case, as wherever somebody joins or leaves: in another order the two could wait for each other.
    if (reason !== null) await joinAsSupport(open, workspace);
    await open
      .updateTable('prepared_workspaces')
      .set({ support_until: reason === null ? null : new Date(Date.now() + CASE) })
      .where('workspace_id', '=', workspace)
      .execute();
    if (reason !== null) await tellSupport(open, workspace, { owner, reason });
    await open
      .insertInto('support_activity')
      .values({
        workspace_id: workspace,
        action: reason === null ? 'support.closed the case' : `support.case: ${reason.trim()}`,
      })
      .execute();
  });

/** The owner may have removed the support account since the last case. */
async function joinAsSupport(open: Database, workspace: string) {
  const account = await supportAccount(open).executeTakeFirst();
  if (!account) throw new Refusal(503, 'Our support cannot be let in at the moment.');
  const { role } = await open
    .insertInto('members')
    .values({ workspace_id: workspace, user_id: account.id, role: 'support' })
    .onConflict((known) =>
      known
        .columns(['workspace_id', 'user_id'])
        .doUpdateSet(({ ref }) => ({ role: ref('members.role') })),
    )
    .returning('role')
    .executeTakeFirstOrThrow();
  if (role !== 'support')
    throw new Refusal(
      409,
      'Our support belongs to your team already. Choose under “Access” what it may do here.',
    );
}

/** The hour runs already, and nobody looks into the workspace without being asked. */
async function tellSupport(
  open: Database,
  workspace: string,
  { owner, reason }: { owner: User; reason: string },
) {
  const { name } = await open
    .selectFrom('workspaces')
    .select('name')
    .where('id', '=', workspace)
    .executeTakeFirstOrThrow();
  await keepMessage(open, owner.id, {
    requestId: randomUUID(),
    email: owner.email,
    category: 'question',
    message: `${reason.trim()}\n\nThe workspace “${name}” is open to ${SUPPORT_ADDRESS} for an hour.`,
    attachments: [],
    diagnostics: null,
  });
}

/** Whoever removes the support account, or makes it a teammate, ends its case with that. */
export const endCaseWithoutSupport = (open: Database, workspace: string) =>
  open
    .updateTable('prepared_workspaces')
    .set({ support_until: null })
    .where('workspace_id', '=', workspace)
    .where(({ not, exists, selectFrom }) =>
      not(
        exists(
          selectFrom('members')
            .select('user_id')
            .whereRef('members.workspace_id', '=', 'prepared_workspaces.workspace_id')
            .where('role', '=', 'support'),
        ),
      ),
    )
    .execute();

/** How far a prepared workspace is; nothing for every other one. */
export async function readPreparation(
  database: Database,
  workspace: string,
): Promise<Sendable<WorkspaceSnapshot['client_onboarding']>> {
  const prepared = await database
    .selectFrom('prepared_workspaces')
    .selectAll()
    .where('workspace_id', '=', workspace)
    .executeTakeFirst();
  if (!prepared) return undefined;
  const { owner_email, reviewed_at, claimed_at, support_until } = prepared;
  const invitation = await database
    .selectFrom('invitations')
    .select('id')
    .where('workspace_id', '=', workspace)
    .where('role', '=', 'owner')
    .where('used_by', 'is', null)
    .where('expires_at', '>', new Date())
    .executeTakeFirst();
  return {
    unclaimed: !claimed_at,
    reviewed: reviewed_at !== null,
    invited: invitation !== undefined,
    ownerEmail: owner_email,
    ...(support_until && support_until > new Date() && { supportUntil: support_until }),
    activity: await database
      .selectFrom('support_activity')
      .select(['id', 'created_at', 'action', 'target_id'])
      .where('workspace_id', '=', workspace)
      .orderBy('created_at', 'desc')
      .limit(SHOWN_ACTIVITY)
      .execute(),
  };
}
