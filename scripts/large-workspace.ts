import type { TestCloud } from '../cloud/test-cloud.ts';

/** Puts websites on one hosting into a workspace, and a person's conversations about them. Answers the websites' ids. */
export async function fillWorkspace(
  cloud: TestCloud,
  workspace_id: string,
  user_id: string,
  { websites, chats }: { websites: number; chats: number },
) {
  const { id: hosting_id } = await cloud.database
    .insertInto('hostings')
    .values({ workspace_id, name: 'Server', provider: 'manual' })
    .returning('id')
    .executeTakeFirstOrThrow();
  const sites = await cloud.database
    .insertInto('websites')
    .values(
      Array.from({ length: websites }, (_, number) => ({
        workspace_id,
        hosting_id,
        name: `Website ${number}`,
        url: `https://website-${number}.example`,
      })),
    )
    .returning('id')
    .execute();
  await cloud.database
    .insertInto('chats')
    .values(
      Array.from({ length: chats }, (_, number) => ({
        workspace_id,
        user_id,
        site_id: sites[number % websites]?.id ?? null,
        title: `Conversation ${number}`,
      })),
    )
    .execute();
  return sites.map(({ id }) => id);
}
