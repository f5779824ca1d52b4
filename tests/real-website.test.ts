import { resolve } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { REAL_WEBSITE } from '../shared/example-websites.ts';
import { installedWordPress } from '../stand-ins/website-server/index.ts';
import {
  hasSshServer,
  type ServedWebsites,
  ssh,
  startServedWebsites,
} from './support/website-server.ts';

const files = installedWordPress(resolve());
if (!hasSshServer || !files)
  console.warn('WordPress could not be installed: work on a real website was NOT tested.');

describe.skipIf(!hasSshServer || !files)('a real website', () => {
  let websites: ServedWebsites;
  let relay: Awaited<ReturnType<ServedWebsites['openRelay']>>;
  beforeAll(async () => {
    websites = await startServedWebsites();
    expect(files && (await websites.server.startRealWebsite(files))).toBe(true);
    relay = await websites.openRelay();
  });
  afterAll(async () => {
    relay?.close();
    await websites?.close();
  });

  async function page() {
    const look = `curl -s -w '%{http_code}' https://${REAL_WEBSITE}`;
    const text = (await ssh(relay.config, [look])).output.toString();
    return { status: Number(text.slice(-3)), text };
  }
  async function wp(command: string) {
    const { output, errors, code } = await ssh(relay.config, [`wp ${command}`]);
    return { code, output: output.toString().trim(), errors: errors.toString() };
  }

  test('shows what an agent changes on its server, and breaks as one does', async () => {
    expect(await page()).toMatchObject({
      status: 200,
      text: expect.stringContaining('Harbor Bakery'),
    });
    expect(await wp('plugin update simple-forms')).toMatchObject({ code: 0 });
    expect(await wp('plugin get simple-forms --field=version')).toMatchObject({ output: '2.4.1' });
    expect(await page()).toMatchObject({ status: 200 });

    await wp('plugin update opening-hours');
    expect(await page()).toMatchObject({ status: 500 });
    // Every command that loads the website is broken with it.
    expect((await wp('option get home')).code).not.toBe(0);
    expect((await wp('option get home --skip-plugins=simple-forms')).code).not.toBe(0);
    expect(await wp('plugin deactivate opening-hours --skip-plugins')).toMatchObject({ code: 0 });
    expect(await page()).toMatchObject({ status: 200 });
  });

  test('answers pages that ask the website itself, several at once', async () => {
    const asks = `<?php
      add_action( 'template_redirect', function () {
        $answer = isset( $_GET['ask'] ) ? wp_remote_get( home_url( '/our-bread/' ) ) : null;
        $answer && die( wp_remote_retrieve_response_code( $answer ) . "\\n" );
      } );`;
    const plugin = 'wp-content/mu-plugins/asks.php';
    await ssh(relay.config, [`mkdir -p wp-content/mu-plugins; cat > ${plugin}`], asks);
    const look = `for page in 1 2 3 4 5 6; do curl -s 'https://${REAL_WEBSITE}/?ask' & done; wait; rm ${plugin}`;
    expect((await ssh(relay.config, [look])).output.toString()).toBe('200\n'.repeat(6));
  });

  test('comes back from an export of its database', async () => {
    await wp("option update blogname 'Before the export'");
    expect(await wp('db export before.sql')).toMatchObject({ code: 0 });
    await wp("option update blogname 'After the export'");
    expect(await wp('db import before.sql')).toMatchObject({ code: 0 });
    expect(await wp('option get blogname')).toMatchObject({ output: 'Before the export' });
  });

  test('says what a command lacks, and of itself without a website', async () => {
    expect(await wp('option get')).toMatchObject({
      code: 1,
      output: '',
      errors: 'usage: wp option get <key>\n',
    });
    expect(await wp('--version --path=/')).toMatchObject({ code: 0, output: 'WP-CLI 2.12.0' });
  });

  test('passes over no option', async () => {
    expect(await wp('plugin deactivate --all --exclude=simple-forms')).toMatchObject({ code: 0 });
    expect(await wp('plugin is-active simple-forms')).toMatchObject({ code: 0 });
    await wp('db export options.sql --tables=wp_options');
    expect(await ssh(relay.config, ['grep -c "^CREATE TABLE" options.sql'])).toMatchObject({
      output: Buffer.from('1\n'),
    });
    expect(await wp('plugin list --colour=red')).toMatchObject({
      code: 1,
      errors: expect.stringContaining('unknown --colour parameter'),
    });
    // The real program has this one and changes nothing in the database then.
    expect(await wp('search-replace Harbor Haven --export=changed.sql')).toMatchObject({
      code: 1,
      errors: expect.stringContaining('--export'),
    });
  });
});
