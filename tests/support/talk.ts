import { expect } from 'vitest';
import type { startSignedIn } from './signed-in-app.ts';

/** A person at the conversation that is on screen. */
export function talkIn(started: () => Awaited<ReturnType<typeof startSignedIn>>) {
  /** Those of other tabs stay in the page. */
  const conversation = () => started().app.page.locator('.surface[data-shown]').last();

  return {
    conversation,
    button: (name: string) => conversation().getByRole('button', { name, exact: true }),

    async say(text: string) {
      const field = conversation().getByLabel('Message Trellane');
      await field.fill(text);
      await field.press('Enter');
    },

    isSaved: (content: string) =>
      expect
        .poll(() =>
          started()
            .cloud.database.selectFrom('messages')
            .select('id')
            .where('content', '=', content)
            .execute(),
        )
        .toHaveLength(1),

    /** The reply to the newest message of these words, once it is saved. */
    async savedReply(to: string) {
      const { database } = started().cloud;
      const find = () =>
        database
          .selectFrom('messages as reply')
          .innerJoin('messages as asked', 'asked.chat_id', 'reply.chat_id')
          .select(['reply.role', 'reply.content', 'reply.status', 'reply.tool_activity'])
          .whereRef('reply.position', '>', 'asked.position')
          .where('asked.role', '=', 'user')
          .where('asked.content', '=', to)
          .orderBy('asked.position', 'desc')
          .orderBy('reply.position')
          .executeTakeFirst();
      await expect.poll(find).toBeDefined();
      const reply = await find();
      if (!reply) throw new Error('There is no reply.');
      return reply;
    },
  };
}
