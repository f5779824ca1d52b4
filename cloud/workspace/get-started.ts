import { bundle } from '../../content/index.ts';
import { CHAT_FIELDS } from '../base/records.ts';
import { type Database, transaction } from '../database/index.ts';

export const ONBOARDING_SKILL = 'brightfen-onboarding';
const skill = bundle.skills.find(({ id }) => id === ONBOARDING_SKILL);
const draft = bundle.files.find(({ path }) =>
  path.endsWith(`${ONBOARDING_SKILL}/templates/first-message.md`),
);
if (!skill || !draft) throw new Error(`The runtime content lacks ${ONBOARDING_SKILL}.`);

/** What the composer of a Get started conversation holds at first: the template without its heading. */
export const FIRST_DRAFT = draft.text.replace(/^# .*\n+/, '').trim();

/**
 * The person's Get started conversation of a website. The newest one is used again for as long as nothing
 * was said in it.
 */
export const openGetStarted = (
  database: Database,
  workspaceId: string,
  siteId: string,
  userId: string,
) =>
  transaction(database, async (open) => {
    const unused = await open
      .selectFrom('chats')
      .select(CHAT_FIELDS)
      .where('site_id', '=', siteId)
      .where('user_id', '=', userId)
      .where('onboarding_version', '=', skill.version)
      .where(({ not, exists, selectFrom }) =>
        not(exists(selectFrom('messages').select('id').whereRef('chat_id', '=', 'chats.id'))),
      )
      .orderBy('created_at', 'desc')
      .limit(1)
      .executeTakeFirst();
    return (
      unused ??
      (await open
        .insertInto('chats')
        .values({
          workspace_id: workspaceId,
          site_id: siteId,
          user_id: userId,
          title: 'Get started',
          onboarding_version: skill.version,
        })
        .returning(CHAT_FIELDS)
        .executeTakeFirstOrThrow())
    );
  });
