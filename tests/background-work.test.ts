import { setTimeout as pause } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { placeAiTools } from './support/ai-tools.ts';
import { startApp } from './support/app.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';
import { talkIn } from './support/talk.ts';

test.each(['Claude', 'ChatGPT'] as const)(
  'what %s says when work in its background ends stands once, in its place, before, during and after the next reply',
  async (connection) => {
    const environment = { TRELLANE_AI_TOOLS: placeAiTools().folder };
    const started = await startSignedIn(environment);
    const { conversation, say, savedReply } = talkIn(() => started);
    /** Everything that was said, without what stands around it. */
    const shown = async () => {
      const words = await conversation().locator('.markdown, .user-message > p').allInnerTexts();
      return words.map((text) => text.replace(/(\d{13}\s*)+/, 'The time').trim());
    };
    try {
      await connectAiTool(started.app.page, connection);
      const speaksUnasked = connection === 'Claude';
      const begun = speaksUnasked ? 'It runs in the background.' : 'Codex leaves nothing running.';
      const expected: string[] = [];
      const talk = async (question: string, reply: string) => {
        await say(question);
        await savedReply(question);
        expected.push(question, reply);
      };
      const unasked = (text: string) => speaksUnasked && expected.push(text);
      const allShown = () => expect.poll(shown, { timeout: 10_000 }).toEqual(expected);

      await talk('#background 1 #say Twelve images are broken.', begun);
      unasked('Twelve images are broken.');
      await allShown();

      // The next question comes while the AI speaks by itself.
      await talk('#background 0 #time 3', begun);
      await pause(1_000);
      await say('#say At nine.');
      expected.push('#say At nine.');
      unasked('The time');
      expected.push('At nine.');
      await allShown();

      // The work ends while the next reply is written.
      await talk('#background 5 #say Two links are broken.', begun);
      await talk('#think 6\n#say At ten.', 'At ten.');
      unasked('Two links are broken.');
      await allShown();

      // It ends after the next reply.
      await talk('#background 8 #say All is well.', begun);
      await talk('#say At eleven.', 'At eleven.');
      unasked('All is well.');
      await allShown();
      await talk('What did I ask?', expect.stringContaining('“#say At eleven.”') as never);
      await allShown();

      await started.app.stop();
      const { profile } = started.app;
      started.app = await startApp({ apiOrigin: started.cloud.origin, profile, environment });
      await allShown();
      if (speaksUnasked)
        expect(await conversation().getByText('Background work ended').count()).toBe(4);
    } finally {
      await started.app.stop();
      await started.cloud.close();
    }
  },
);
