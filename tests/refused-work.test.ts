import { expect, onTestFinished, test } from 'vitest';
import type { Fault } from '../cloud/http/faults.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { startSignedIn } from './support/signed-in-app.ts';

test('an Action’s page says why this computer gets no work, and no longer than that', async () => {
  let fault: Fault | undefined = { kind: 'status', status: 400, error: 'Only others may work.' };
  const { app, cloud, stop } = await startSignedIn(
    { TRELLANE_AI_TOOLS: placeAiTools().folder },
    { fault: (_, path) => (path.endsWith('/workflow/claim') ? fault : undefined) },
  );
  onTestFinished(stop);
  const { page } = app;
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await button('Actions').click();
  await button('Update the plugin Simple Forms').click();
  await button('Approve').click();
  // The service has never heard of this computer.
  await page.getByText('This computer can’t begin yet: Only others may work.').waitFor();
  fault = { kind: 'html', status: 502 };
  await page.getByText('This computer can’t begin yet: Trellane can’t be reached.').waitFor();
  fault = undefined;
  await page.getByText('This computer can’t begin yet').waitFor({ state: 'hidden' });
  const attempts = cloud.database.selectFrom('task_attempts').select('phase');
  await expect.poll(() => attempts.execute()).toEqual([{ phase: 'execute' }]);
});
