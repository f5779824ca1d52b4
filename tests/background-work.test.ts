import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { placeAiTools } from './support/ai-tools.ts';
import { startApp } from './support/app.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';
import { talkIn } from './support/talk.ts';

describe.each([
  { connection: 'Claude', speaksUnasked: true, begun: 'It runs in the background.' },
  { connection: 'ChatGPT', speaksUnasked: false, begun: 'Codex leaves nothing running.' },
] as const)('what $connection says when its background work ends', (ai) => {
  const { folder } = placeAiTools();
  const environment = { TRELLANE_AI_TOOLS: folder };
  let started: Awaited<ReturnType<typeof startSignedIn>>;
  beforeAll(async () => {
    started = await startSignedIn(environment);
    await connectAiTool(started.app.page, ai.connection);
  });
  afterAll(async () => {
    await started?.app.stop();
    await started?.cloud.close();
  });

  const { conversation, button, say, savedReply, isSaved } = talkIn(() => started);
  /** What the AI waits for; it comes when the test wants it to. */
  const event = (name: string) => {
    const file = join(folder, name);
    return { file, happens: () => writeFileSync(file, '') };
  };

  /** Everything that was said, in its order. */
  let expected: unknown[] = [];
  const allShown = () =>
    expect
      .poll(async () => {
        const said = conversation().locator('.markdown, .user-message > p');
        const words = await said.allInnerTexts();
        return words.map((text) => text.replace(/(\d{13}\s*)+/, 'The time').trim());
      })
      .toEqual(expected);
  const talk = async (question: string, reply: unknown) => {
    await say(question);
    await savedReply(question);
    expected.push(question, reply);
  };
  const unasked = (text: string) => ai.speaksUnasked && expected.push(text);

  test('stands once, in its place, before, during and after the next reply', async () => {
    await talk('#background 0 #say Twelve images are broken.', ai.begun);
    unasked('Twelve images are broken.');
    await allShown();

    // The next question comes while the AI speaks by itself.
    const checked = event('checked');
    const check = `until test -e ${checked.file}; do sleep 0.1; done; echo It is slow.`;
    await talk(`#background 0 #command ${check}`, ai.begun);
    await say('#say At nine.');
    await isSaved('#say At nine.');
    checked.happens();
    expected.push('#say At nine.');
    unasked('It is slow.');
    expected.push('At nine.');
    await allShown();

    // The work ends while the next reply is written.
    const [counted, thought] = [event('counted'), event('thought')];
    await talk(`#background ${counted.file} #say Two links are broken.`, ai.begun);
    const question = `#say It opens at…\n#think ${thought.file}\n#say ten.`;
    await say(question);
    await conversation().getByText('It opens at…', { exact: true }).waitFor();
    counted.happens();
    thought.happens();
    expected.push(question, 'It opens at…ten.');
    unasked('Two links are broken.');
    await allShown();

    // It ends after the next reply.
    const compared = event('compared');
    await talk(`#background ${compared.file} #say All is well.`, ai.begun);
    await talk('#say At eleven.', 'At eleven.');
    compared.happens();
    unasked('All is well.');
    await allShown();
    await talk('What did I ask?', expect.stringContaining('“#say At eleven.”'));
    await allShown();
  });

  test('is there after a restart', async () => {
    await started.app.stop();
    const { profile } = started.app;
    started.app = await startApp({ apiOrigin: started.cloud.origin, profile, environment });
    await allShown();
    const unaskedWords = conversation().getByText('Background work ended');
    expect(await unaskedWords.count()).toBe(ai.speaksUnasked ? 4 : 0);
  });

  test('stays when a question is stopped that waits for its end', async () => {
    const { page } = started.app;
    await page.getByRole('button', { name: 'New conversation', exact: true }).click();
    expected = [];
    const spoken = event('spoken');
    await talk(`#background 0 #time 0.1 #command touch ${spoken.file}; sleep 600`, ai.begun);
    if (ai.speaksUnasked) await expect.poll(() => existsSync(spoken.file)).toBe(true);
    await say('#silent');
    await isSaved('#silent');
    await button('Stop response').click();
    expected.push('#silent');
    unasked('The time');
    await allShown();
    await button('Continue work').waitFor();
    await page.reload();
    await allShown();
  });

  test('comes though others were spoken to meanwhile', async () => {
    const { page } = started.app;
    await page.getByRole('button', { name: 'New conversation', exact: true }).click();
    const found = event('found');
    await talk(`#background ${found.file} #say Import has finished.`, ai.begun);
    for (const hour of ['nine', 'ten']) {
      await page.getByRole('button', { name: 'New conversation', exact: true }).click();
      await say(`#say At ${hour}.`);
      await savedReply(`#say At ${hour}.`);
    }
    found.happens();
    const words = ai.speaksUnasked ? [expect.anything()] : [];
    const saved = started.cloud.database
      .selectFrom('messages')
      .select('id')
      .where('content', '=', 'Import has finished.');
    await expect.poll(() => saved.execute()).toEqual(words);
  });

  test.runIf(ai.speaksUnasked)('is told to have been stopped by another model', async () => {
    const { page } = started.app;
    await page.getByRole('button', { name: 'New conversation', exact: true }).click();
    await talk(`#background ${event('never').file} #say Never.`, ai.begun);
    const model = conversation().getByRole('combobox', { name: 'AI model' });
    await model.click();
    await page.getByRole('option', { name: 'Claude Opus' }).click();
    // It gets the focus back once its list has closed, and would get the message's Enter as well.
    await model.and(page.locator(':focus')).waitFor();
    await say('#say At noon.');
    await conversation()
      .getByText('What it still worked on in the background was stopped', { exact: false })
      .waitFor();
  });
});
