import { type Database, transaction } from '../database/index.ts';

/**
 * A person has set a new password, perhaps because a computer was stolen. It may hold more than a session, which is over:
 * the key for Git, and sign-ins to other services that were begun there and would bring somebody else's account.
 */
export const endOfFormerComputers = (database: Database, userId: string) =>
  transaction(database, async (open) => {
    await open
      .updateTable('github_accounts')
      .set({ key_hash: null })
      .where('user_id', '=', userId)
      .execute();
    await open.deleteFrom('github_authorizations').where('user_id', '=', userId).execute();
    await open
      .updateTable('connector_attempts')
      .set({ status: 'cancelled', state_hash: null })
      .where('user_id', '=', userId)
      .where('status', '=', 'pending')
      .execute();
  });
