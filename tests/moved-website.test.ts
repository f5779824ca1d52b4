import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { REAL_WEBSITE } from '../shared/example-websites.ts';
import { canWorkOnWebsite, startWorkOnWebsite } from './support/work-on-website.ts';

const patience = { timeout: 240_000 };

/** What visitors get at the new host: a WordPress that knows no draft of the former one. */
const MOVED = `<?php
if ( str_contains( $_SERVER['REQUEST_URI'], 'wp/v2/posts' ) ) {
	http_response_code( 404 );
	die( '{"code":"rest_post_invalid_id"}' );
}
?><html><a href="https://${REAL_WEBSITE}/wp-login.php">Harbor Bakery</a></html>`;

describe.skipIf(!canWorkOnWebsite)('a website that has moved, which nobody has told', () => {
  let started: Awaited<ReturnType<typeof startWorkOnWebsite>>;
  beforeAll(async () => {
    started = await startWorkOnWebsite();
  });
  afterAll(() => started?.stop());

  test('is updated once its person has said so, who is asked that once', async () => {
    const { app, cloud, example } = started;
    const { page } = app;
    const { database } = cloud;
    const button = (name: string) => page.getByRole('button', { name, exact: true });
    const servers = join(example.home, '..');
    const [former = '', present = ''] = ['home', 'home-cheap.hosting.example'].map((home) =>
      join(servers, home, REAL_WEBSITE, 'public_html'),
    );
    const plugin = join(former, 'wp-content/plugins/simple-forms/simple-forms.php');
    const version = () => /^Version: (.*)$/m.exec(readFileSync(plugin, 'utf8'))?.[1];
    const before = version();
    mkdirSync(present, { recursive: true });
    for (const name of ['index.php', 'wp-load.php']) writeFileSync(join(present, name), MOVED);
    writeFileSync(join(servers, 'dns', REAL_WEBSITE), 'cheap.hosting.example');

    const title = 'Update the plugin Simple Forms';
    await button('Actions').first().click();
    const row = page.locator('li').filter({ hasText: title });
    await row.getByText('Approve', { exact: true }).click();
    await row.getByText('Visitors get another website at this address.').waitFor(patience);
    expect(version()).toBe(before);
    await button(title).first().click();
    await page.getByLabel('Your answer').fill('Yes');
    await button('Answer and continue').click();
    await expect.poll(version, patience).not.toBe(before);

    // The next round finds what else there is to do, and asks nothing.
    const { user_id, device_id } = await database
      .selectFrom('runner_devices')
      .select(['user_id', 'device_id'])
      .executeTakeFirstOrThrow();
    const { site_id, workspace_id } = await database
      .selectFrom('tasks')
      .select(['site_id', 'workspace_id'])
      .where('title', '=', title)
      .executeTakeFirstOrThrow();
    await database
      .insertInto('workflow_settings')
      .values({ site_id, execute: false, revision: 1 })
      .execute();
    const { id: skill_id } = await database
      .insertInto('skills')
      .values({ workspace_id, active: true })
      .returning('id')
      .executeTakeFirstOrThrow();
    await database
      .insertInto('skill_versions')
      .values({ skill_id, version: 1, name: 'Care', instructions: 'Look after the website.' })
      .execute();
    const due = new Date(Date.now() - 1000);
    await database
      .insertInto('schedules')
      .values({
        ...{ workspace_id, site_id, user_id, device_id, kind: 'skill', skill_id },
        ...{ cadence: 'weekly', timezone: 'UTC', starts_at: due, next_due: due, status: 'active' },
        selection: JSON.stringify({ provider: 'claude-code', model: 'sonnet' }),
      })
      .execute();
    const look = () =>
      database
        .selectFrom('tasks')
        .select(['status', 'outcome'])
        .where('title', '=', 'Care')
        .execute();
    await expect
      .poll(look, patience)
      .toMatchObject([{ status: 'complete', outcome: { summary: 'Care: I propose 3.' } }]);
  }, 600_000);
});
