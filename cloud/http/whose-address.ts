import { html } from 'hono/html';
import type { Database } from '../database/index.ts';

/**
 * What to say beside the address of a person who asks for somebody's account. Where anybody can sign up, they may have
 * taken any address, also that of whoever is asked. The owner of a workspace knows who was invited there; its other
 * members may know neither.
 */
export async function whoseAddress(
  database: Database,
  { userId, asked }: { userId: string; asked: { id: string } | null },
) {
  const person = await database
    .selectFrom('users')
    .select('email_verified')
    .where('id', '=', userId)
    .executeTakeFirst();
  if (person?.email_verified || asked?.id === userId) return '';
  const invited =
    asked &&
    (await database
      .selectFrom('invitations')
      .innerJoin('current_members as member', 'member.workspace_id', 'invitations.workspace_id')
      .select('invitations.id')
      .where('used_by', '=', userId)
      .where('member.user_id', '=', asked.id)
      .where('member.role', '=', 'owner')
      .executeTakeFirst());
  return invited
    ? ''
    : html`<p role="alert">
        Nobody has verified that this e-mail address belongs to the person who asks. Go on only if
        you have just begun this in Trellane yourself.
      </p>`;
}
