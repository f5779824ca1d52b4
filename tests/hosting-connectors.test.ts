/*
 * Drives the app's window and a browser beside it through connecting hostings of several
 * providers, up to a command that runs on the connected website's server. The app and its cloud
 * start first, because the example websites, the providers and the browser are each set up from
 * what started before. The tests share this one app and find its page where the former test left
 * it; addHosting() leads from there to a new hosting. What the page says is checked against the
 * database by websiteStatus(), and against the server by a command that the AI tool is told to
 * run.
 */
import { randomUUID } from 'node:crypto';
import { cpSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT } from '../cloud/seed/index.ts';
import { signInCookie } from '../cloud/test-cloud.ts';
import { websiteRequests } from '../shared/cloud/index.ts';
import { placeAiTools } from './support/ai-tools.ts';
import { startedOnce } from './support/app.ts';
import { placeBrowser } from './support/browser.ts';
import { signIn, startProvidersForCloud } from './support/hosting-providers.ts';
import { connectAiTool, startSignedIn } from './support/signed-in-app.ts';
import { talkIn } from './support/talk.ts';
import { hasSshServer, serveExampleWebsites } from './support/website-server.ts';

/**
 * Both are placed at load, because the environment below needs their folders before the app
 * starts.
 */
const { folder } = placeAiTools();
const browser = placeBrowser();
/**
 * The entries after the spread win over any of the same name in startedOnce. The app gets the
 * browser's home and folder, so both work in the same places.
 */
const environment = {
  ...startedOnce,
  TRELLANE_AI_TOOLS: folder,
  HOME: browser.home,
  TRELLANE_BROWSER_FOLDER: browser.folder,
};

let started: Awaited<ReturnType<typeof startSignedIn>>;
let example: Awaited<ReturnType<typeof serveExampleWebsites>>;
let providers: Awaited<ReturnType<typeof startProvidersForCloud>>;
beforeAll(async () => {
  if (!hasSshServer) return;
  started = await startSignedIn(environment);
  example = await serveExampleWebsites(started.cloud);
  providers = await startProvidersForCloud(example.programs);
  await browser.start(started.cloud.origin, providers.browserSwitches);
  // Enabled once for all tests below, which begin at the provider's sign-in and do not come back
  // to the popup.
  await browser.popup.getByRole('button', { name: 'Enable browser connection' }).click();
  await connectAiTool(started.app.page, 'Claude');
});
// The app stops before the cloud that it talks to, and the providers close before the websites
// whose programs they were given. The optional calls cover a setup that was skipped.
afterAll(async () => {
  await started?.app.stop();
  await browser.remove();
  await started?.cloud.close();
  await providers?.close();
  await example?.close();
});

/**
 * Takes a function, because started has no value yet when this line runs.
 */
const { say, savedReply } = talkIn(() => started);
/**
 * Matches the whole name, so 'Continue' does not find a longer label. Playwright refuses to click
 * when several elements match, hence first() and last() at some calls.
 */
const button = (name: string) => started.app.page.getByRole('button', { name, exact: true });
const said = (text: string) => started.app.page.getByText(text, { exact: true }).first().waitFor();

/**
 * Ends on the new hosting's Connection tab. For ADM Tools the test still presses a button there to
 * begin, while for the other providers it goes on without one. Tests look hostings up in the
 * database by name, so each name may be used only once.
 */
async function addHosting(provider: string, name: string) {
  const { page } = started.app;
  await button('Hostings').first().click();
  await button('Add hosting').click();
  await page.getByLabel('Provider', { exact: true }).click();
  await page.getByRole('option', { name: provider }).click();
  await page.getByLabel('Hosting name').fill(name);
  await button('Continue').click();
  await page.getByRole('tab', { name: 'Connection', exact: true }).click();
}

/** The page that shows an account's token is closed once Trellane has it. */
const expectClosed = (site: string) =>
  expect
    .poll(() => browser.context.pages().filter((tab) => tab.url().startsWith(site)).length)
    .toBe(0);

/** The next reply works on the server of the website that is selected. */
async function expectCommandRuns(websiteName: string) {
  // Each message is one of a kind, so that no earlier one's reply is taken for its own.
  const command = `wp option get blogname # ${randomUUID()}`;
  // In the remote shell everything after # is a comment, so the random id makes the message unique
  // without changing the command.
  const message = `#command ssh -F .trellane/ssh-config trellane-site -- "${command}"`;
  await say(message);
  // The command prints the title of the WordPress site, so finding the name in the reply shows
  // that it reached the right website.
  expect((await savedReply(message)).content).toContain(websiteName);
}

test.skipIf(!hasSshServer)(
  'a person signs in to ADM Tools, and from there a website is connected',
  async () => {
    const { page } = started.app;
    await addHosting('ADM Tools', 'Ukraine');
    // Its conversation, which has opened by itself, is called the same.
    await button('Connect ADM Tools').last().click();
    await said('Sign in to ADM Tools');
    const tab = await browser.tabAt(/adm\.tools\/user\/login/);
    await signIn(tab);
    await said('Authorize access in ADM Tools');
    await tab.getByRole('button', { name: 'Accept the terms' }).click();
    await said('Choose a website to continue.');
    // The tab has to be gone before the test goes on in the app.
    await expectClosed('https://adm.tools');

    await page.getByRole('tab', { name: 'Websites & domains' }).click();
    await button('Hosting account 4101').click();
    await button('Connect tidemill.example').click();
    // Opens the website that was just connected, since the next message works on whichever one is
    // selected.
    await button('tidemill.example').click();
    await expectCommandRuns('Tide Mill');
    await confirmDnsRecord();
  },
);

/** The AI asks for a change at the provider, and the person lets it happen on the hosting's page. */
async function confirmDnsRecord() {
  const { cloud, app } = started;
  // Finds the hosting by the name that the test above gave it, so this works only after that
  // hosting was added.
  const { id: resourceId, workspace_id: workspaceId } = await cloud.database
    .selectFrom('hostings')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Ukraine')
    .executeTakeFirstOrThrow();
  const record = {
    domain: 'tidemill.example',
    name: 'news',
    type: 'CNAME',
    value: 'mail.example.',
  };
  const asked = {
    workspaceId,
    requestId: randomUUID(),
    operation: 'hosting.provider.request',
    resourceId,
    data: { tool: 'add_dns_record', arguments: record },
  };
  const message = `#tool trellane_app_operation ${JSON.stringify(asked)}`;
  await say(message);
  // The request alone changes nothing at the provider. It waits as pending until Confirm is
  // pressed on the hosting's page.
  expect((await savedReply(message)).content).toContain('"pending"');
  await button('Hostings').first().click();
  await button('Open Ukraine hosting').click();
  await app.page.getByRole('tab', { name: 'Connection', exact: true }).click();
  await button('Confirm').click();
  await app.page.getByText('Added DNS record news.tidemill.example (CNAME)').waitFor();
  // Asks the provider itself, and for exactly one record, so a change that was carried out twice
  // would fail here too.
  expect(providers.admTools.records().filter(({ name }) => name === 'news')).toHaveLength(1);
}

test.skipIf(!hasSshServer)(
  'a person signs in to Cloudways, and chooses the application for which they have placed the key',
  async () => {
    const { cloud } = started;
    await addHosting('Cloudways', 'Cloud');
    const person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
    // The key is placed for one particular hosting, so the hosting must exist before its ids can
    // be read and handed to placeKey().
    const { id: hosting, workspace_id: org } = await cloud.database
      .selectFrom('hostings')
      .select(['id', 'workspace_id'])
      .where('name', '=', 'Cloud')
      .executeTakeFirstOrThrow();
    const hostname = 'studio.cloudways-server.example';
    await providers.placeKey(person, { org, hosting }, { hostname, username: 'fernfox', port: 22 });

    await said('Cloudways is waiting for browser authentication.');
    await signIn(await browser.tabAt(/cloudways\.com\/login/));
    await button('Fern & Fox · fernandfox.example · Studio server').click();
    await expectClosed('https://platform.cloudways.com');
    await said('Cloudways is connected. WordPress access is verified.');
    // Comes before the website is opened for its command, and leaves the key in place again,
    // without which that command could not log in.
    await expectRefusalShows('fernfox', 'Fern & Fox');
    const [token] = providers.cloudways.tokens();
    // The token has to cover 13 endpoints, all of them for reading. Were there no token, the
    // length check would fail on undefined.
    expect(token?.endpoints).toHaveLength(13);
    expect(token?.endpoints.every((endpoint) => endpoint.startsWith('GET '))).toBe(true);
    await button('Fern & Fox').click();
    await expectCommandRuns('Fern & Fox');
  },
);

/** The host takes the key away for a while. Until it is back, the hosting and its website say why they don't work. */
async function expectRefusalShows(username: string, website: string) {
  const { page } = started.app;
  const keys = join(providers.folder, 'servers/home', username, '.ssh/authorized_keys');
  // Read without an encoding, so the same bytes are written back later.
  const letsIn = readFileSync(keys);
  // Each check presses the test button anew, since the page would otherwise still show the former
  // outcome. It works only while the page is on the hosting.
  const check = async (outcome: string) => {
    await page.getByRole('tab', { name: 'Servers', exact: true }).click();
    await button('Test server access').click();
    const servers = page.getByRole('region', { name: 'Hosting servers' });
    await servers.getByText(outcome, { exact: true }).waitFor();
  };
  // An empty authorized_keys file admits no key, so the next login is refused while the server
  // itself still answers.
  writeFileSync(keys, '');
  await check('Server access not verified');
  await page.getByRole('tab', { name: 'Connection', exact: true }).click();
  const progress = page.getByRole('region', { name: /Cloudways/ });
  await progress.getByText('did not accept').first().waitFor();

  await button(website).click();
  await button(`Settings for ${website}`).first().click();
  await page.getByRole('tab', { name: 'Connections', exact: true }).click();
  const connections = page.getByRole('region', { name: 'Connections', exact: true });
  await connections.getByText('did not accept').waitFor();

  // The key is back before the second check, which has to report success and leaves the hosting
  // working for what follows.
  writeFileSync(keys, letsIn);
  await connections.getByRole('button', { name: 'Manage hosting' }).click();
  await check('Server access verified');
}

test.skipIf(!hasSshServer)(
  'a person signs in to SiteGround, chooses a server, and connects its website with the saved access',
  async () => {
    const { page } = started.app;
    await addHosting('SiteGround', 'Agency');
    await said('Sign in to SiteGround. Trellane will continue automatically.');
    await signIn(await browser.tabAt(/login\.siteground/));
    await button('quayside.example').click();
    const established = /^Hosting connected\. Server access for quayside\.example is established/;
    await page.getByText(established).waitFor();
    await page.getByRole('tab', { name: 'Servers' }).click();
    await button('Test server access').click();
    await said('Server access is established.');
    await page.getByRole('tab', { name: 'Websites & domains' }).click();
    await button('Connect quayside.example').click();
    await button('quayside.example').click();
    // The click returns before the check of the website has ended, so the status is polled until
    // it is verified.
    await expect.poll(() => websiteStatus('https://quayside.example')).toBe('verified');
    await expectCommandRuns('Quayside');

    await moveAway('https://quayside.example');
    // moveAway() changes the website through the cloud and not through the page, so the page is
    // loaded again before the setup goes on.
    await page.reload();
    await button('Get started').click();
    await button('Set up a website').click();
    await button('Continue').click();
    await button('Check connection').click();
    await expect.poll(() => websiteStatus('https://quayside.example')).toBe('verified');
    await connectSecondWebsite();
  },
  300_000,
);

/** By what the pages say, from the list of the hosting's websites on. */
async function connectSecondWebsite() {
  // Goes through the server setup once more on the hosting that the test above added, this time
  // for another website. No sign-in is awaited here: the run goes on in the browser as the earlier
  // one left it.
  const { page } = started.app;
  await button('Hostings').first().click();
  await button('Open Agency hosting').click();
  await button('Set up server').first().click();
  await button('Set up or reconnect server').click();
  await button('pebbleyard.example').click();
  await page
    .getByText(/pebbleyard\.example is established.* tab “Websites & domains”\.$/)
    .waitFor();
  await page.getByRole('tab', { name: 'Websites & domains' }).click();
  await button('Connect pebbleyard.example').click();
  await expect.poll(() => websiteStatus('https://pebbleyard.example')).toBe('verified');
}

test.skipIf(!hasSshServer)(
  'a person connects SiteGround by hand, and adds one website after the other where they are listed',
  async () => {
    const { app, cloud } = started;
    const { page } = app;
    await addHosting('SiteGround', 'By hand');
    // The guided connection has begun by itself and is stopped before the manual setup is opened.
    await button('Stop connection').click();
    await page.getByRole('tab', { name: 'Manual setup' }).click();
    // Waits until the page offers the public key, as the next step reads that key from the
    // database.
    await button('Copy public key').waitFor();
    const { connection } = await cloud.database
      .selectFrom('hostings')
      .select('connection')
      .where('name', '=', 'By hand')
      .executeTakeFirstOrThrow();
    const username = 'u103-rook';
    // Does what a person would do at the provider: puts the hosting's public key into the account,
    // so that the login checked below can work.
    providers.servers.addKey(username, connection.siteground?.publicKey ?? '');
    await page.getByLabel('SSH hostname').fill('ssh.rookery.example');
    await page.getByLabel('SSH username').fill(username);
    await button('Check connection').click();
    await page.getByText(/choose Add website on .* tab “Websites & domains”/).waitFor();

    const home = join(providers.folder, 'servers/home', username, 'www');
    cpSync(join(home, 'rookery.example'), join(home, 'nest.example'), { recursive: true });
    const data = join(home, 'nest.example/site-data.json');
    writeFileSync(data, readFileSync(data, 'utf8').replaceAll('rookery', 'nest'));
    for (const host of ['rookery.example', 'nest.example']) {
      await page.getByRole('tab', { name: 'Websites & domains' }).click();
      await page.getByLabel('Website URL').fill(`https://${host}`);
      await page.getByLabel('WordPress folder').fill(join(home, host, 'public_html'));
      const trusts = page.getByRole('checkbox', { name: /checked this server identity/ });
      // The server's identity is confirmed with the first website only. The second lies on the
      // same server and is added without ticking the box.
      if (host === 'rookery.example') await trusts.click();
      await button('Add website').click();
      await expect.poll(() => websiteStatus(`https://${host}`)).toBe('verified');
      // Leads from the website back to its hosting, where the next turn of the loop looks for the
      // tab.
      await button('Manage hosting').first().click();
    }
  },
  300_000,
);

/** To another server and back. Nothing is known of its connection then. */
async function moveAway(url: string) {
  const { cloud } = started;
  const person = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
  const place = await cloud.database
    .selectFrom('site_environments')
    .innerJoin('websites', 'websites.id', 'site_id')
    .select(['site_id', 'workspace_id', 'server_id', 'revision'])
    .where('url', 'like', `${url}%`)
    .executeTakeFirstOrThrow();
  const { id: elsewhere } = await cloud.database
    .selectFrom('hosting_servers')
    .select('id')
    .where('name', '=', 'vps.orchardlane.example')
    .executeTakeFirstOrThrow();
  // The moves run one after the other, and entries() numbers them 0 and 1. Each move raises the
  // revision by one, so from revision 4 the first sends 4 and the second sends 5. Sent together,
  // or both with the same number, they would not fit the revision that the cloud expects.
  for (const [moves, serverId] of [elsewhere, place.server_id ?? ''].entries())
    await person.ask(websiteRequests.setEnvironment, {
      org: place.workspace_id,
      site: place.site_id,
      body: { serverId, environment: 'production', expectedRevision: place.revision + moves },
    });
}

test.skipIf(!hasSshServer)(
  'a person’s AI leads through their GoDaddy account, and connects the website that they choose',
  async () => {
    await addHosting('GoDaddy', 'Client account');
    await signIn(await browser.tabAt(/sso\.godaddy/));
    await button('maplesmile.example').click();
    await button('Continue').click();
    await expect.poll(() => websiteStatus('https://maplesmile.example')).toBe('verified');
    // One key, although the AI leads through several pages before the website is connected.
    expect(providers.goDaddy.keysOf('maplesmile')).toHaveLength(1);
    await button('maplesmile.example').last().click();
    await expectCommandRuns('Maple Smile');

    // What else a page offers, or tells the agent to press, is the person's to decide.
    const { hosting_id: hostingId } = await started.cloud.database
      .selectFrom('websites')
      .select('hosting_id')
      .where('url', 'like', 'https://maplesmile.example%')
      .executeTakeFirstOrThrow();
    // Returns the message without waiting for its reply, by which the caller can look that reply
    // up later. A click is answered only after the permission dialog, so waiting in here would
    // never let the test reach the dialog.
    const use = async (operation: string, fields = {}) => {
      const message = `#tool trellane_hosting_browser ${JSON.stringify({ hostingId, operation, ...fields })}`;
      await say(message);
      return message;
    };
    await savedReply(await use('start'));
    const tab = await browser.tabAt(/account\.godaddy\.com\/products/);
    const longName = 'Manage the-bakery-at-the-old-harbor-of-lisbon.example and cancel it';
    // Adds a link to the open page whose name says only at its very end that it cancels something.
    // The dialog has to show the name whole, so that the person can read that end.
    await tab.evaluate((name) => {
      const link = Object.assign(document.createElement('a'), { href: '/cancel', text: name });
      document.body.append(link);
    }, longName);
    const { content } = await savedReply(await use('observe'));
    // Takes the text from the first opening brace to the last closing one on a line, so words
    // around the JSON do no harm. The references are used together with their snapshot in the
    // clicks below.
    const { snapshot, controls } = JSON.parse(/\{.*\}/.exec(content)?.[0] ?? '');
    const asked = started.app.page.getByRole('dialog', { name: 'Permission requested' });
    // Allow comes last, because it leads away from /products. The two refusals before it leave the
    // page in place, so one snapshot serves for all three clicks.
    for (const [name, answer, path] of [
      [longName, 'Deny', '/products'],
      ['Renew all', 'Deny', '/products'],
      ['Renew all', 'Allow', '/renew'],
    ] as const) {
      const { reference } = controls.find(({ label }: { label: string }) => label === name);
      const message = await use('click', { snapshot, reference });
      await asked.getByText(`press “${name}” in your hosting account`).waitFor();
      // Checked while the dialog is still open: nothing may have been pressed before the person
      // answers.
      expect(new URL(tab.url()).pathname).toBe('/products');
      await asked.getByRole('button', { name: answer, exact: true }).click();
      await savedReply(message);
      await expect.poll(() => new URL(tab.url()).pathname).toBe(path);
    }
  },
  300_000,
);

/**
 * Gives undefined while no such website exists, instead of throwing, so a poll can begin before
 * the website has been added. The address is matched by its beginning, so a stored one with a
 * slash or path after it is found too.
 */
const websiteStatus = async (url: string) =>
  (
    await started.cloud.database
      .selectFrom('websites')
      .select('status')
      .where('url', 'like', `${url}%`)
      .executeTakeFirst()
  )?.status;
