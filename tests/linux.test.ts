/*
 * Starts the app as if on Linux and walks through the pages that would need an AI tool, checking
 * that each says so and offers no button for it. An approved Action stays queued, and this
 * computer isn't registered to run it.
 */
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startedOnce } from './support/app.ts';
import { startSignedIn } from './support/signed-in-app.ts';

let started: Awaited<ReturnType<typeof startSignedIn>>;
beforeAll(async () => {
  started = await startSignedIn({ ...startedOnce, TRELLANE_PLATFORM: 'linux' });
});
afterAll(() => started?.stop());

test('on Linux the window says that no AI tool runs there, wherever one would be needed', async () => {
  const { page } = started.app;
  const press = (name: string) => page.getByRole('button', { name, exact: true }).first().click();
  const open = (name: string) => page.getByRole('tab', { name, exact: true }).click();
  const main = page.getByRole('main');
  const sentence = 'AI tools don’t run in Trellane for Linux yet.';
  const said = main.getByText(sentence).filter({ visible: true });
  async function offersNo(name: string) {
    // The sentence has to be there first: count doesn't wait, so on a page not yet drawn it would
    // find no button and prove nothing.
    await said.first().waitFor();
    expect(await main.getByRole('button', { name, exact: true }).count(), name).toBe(0);
  }
  await press('Settings for Harbor Bakery');
  await open('Study');
  await offersNo('Update docs');
  await open('Publishing');
  await offersNo('Set up workflow');
  await press('Hostings');
  await press('Open Studio server hosting');
  await offersNo('Explore websites');

  await press('Actions');
  await press('Approve');
  await page.getByRole('tab', { name: 'Queued 1' }).waitFor();
  // It is left to another computer of theirs.
  const computers = started.cloud.database.selectFrom('runner_devices').select('name');
  // An empty list means that the app has not signed up as a device that takes work.
  expect(await computers.execute()).toEqual([]);

  await press('Get started');
  await offersNo('Connect');
});
