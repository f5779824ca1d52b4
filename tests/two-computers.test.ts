/*
 * Starts one app with its cloud and a second app on that same cloud, then leaves a reply hanging
 * in the first and asks in the second what history its AI has been given. The history is read by
 * way of the conversation itself, so every look at it adds a message there. The second app needs
 * the origin of the first one's cloud, hence the order in beforeAll.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { placeAiTools } from './support/ai-tools.ts';
import { type RunningApp, startedOnce } from './support/app.ts';
import { connectAiTool, startSignedIn, startSignedInApp } from './support/signed-in-app.ts';
import { talkIn } from './support/talk.ts';

const { folder } = placeAiTools();
let desk: Awaited<ReturnType<typeof startSignedIn>>;
let laptop: RunningApp;

beforeAll(async () => {
  const environment = { ...startedOnce, TRELLANE_AI_TOOLS: folder };
  desk = await startSignedIn(environment);
  await connectAiTool(desk.app.page, 'Claude');
  laptop = await startSignedInApp(desk.cloud.origin, environment);
});
afterAll(async () => {
  await laptop?.stop();
  await desk?.stop();
});

test('what one computer’s AI is at is told to the other’s, and so is that it was stopped', async () => {
  const atDesk = talkIn(() => desk);
  // Only the app is exchanged; the cloud and the rest stay those of desk, so both talks go to one
  // service.
  const onLaptop = talkIn(() => ({ ...desk, app: laptop }));
  const order = 'Mail the voucher to all customers.';
  await atDesk.say(`${order}\n#say I write to the bakers first.\n#silent`);
  await atDesk.conversation().getByText('I write to the bakers first.').last().waitFor();

  // The person turns to the other computer.
  await laptop.page.evaluate(() => void window.dispatchEvent(new Event('focus')));
  await laptop.page.getByRole('button', { name: 'Harbor Bakery', exact: true }).click();
  await laptop.page.getByRole('button', { name: order }).first().click();
  await onLaptop.conversation().getByText(order).waitFor();
  let asked = 0;
  const history = async () => {
    // The counter makes each question unlike the former ones (#history 1, #history 2), so
    // savedReply finds the reply to this one and not an earlier reply.
    const question = `#history ${++asked}`;
    await onLaptop.say(question);
    return (await onLaptop.savedReply(question)).content;
  };
  expect(await history()).toContain(`user: being answered on another computer: ${order}`);

  await atDesk.button('Stop response').click();
  await atDesk.button('Continue work').waitFor();
  // Once told, it is not told again.
  const told = expect.stringMatching(
    /user: stopped: Mail the voucher[\s\S]*assistant: stopped: I write to the bakers first\./,
  );
  // Each round of the poll sends a further question, since the news of the stop may reach the
  // laptop only after the first.
  await expect.poll(history).toEqual(told);
});
