import { execFileSync } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { mkdtempSync, readdirSync, truncateSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { EXAMPLE_ACCOUNT, seedExample } from '../cloud/seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import { bundlePlaces } from '../stand-ins/mac-app/bundle.ts';
import { type RunningApp, startApp } from './support/app.ts';
import { startCompanyNetwork } from './support/company-network.ts';
import {
  applicationsFolder,
  installedVersion,
  packageMacApp,
  publishMacApp,
} from './support/mac-app.ts';
import {
  checkForUpdates,
  connectAiTool,
  openUpdates,
  signInLink,
} from './support/signed-in-app.ts';
import { talkIn } from './support/talk.ts';
import { hasSshServer, serveExampleWebsites } from './support/website-server.ts';

// Each of them starts the packed app several times.
vi.setConfig({ testTimeout: 300_000 });

const home = mkdtempSync(join(tmpdir(), 'home-'));
const updates = mkdtempSync(join(tmpdir(), 'releases-'));
let cloud: TestCloud;
let network: Awaited<ReturnType<typeof startCompanyNetwork>>;
let server: Awaited<ReturnType<typeof serveExampleWebsites>> | undefined;
let bundle: string;
let app: RunningApp;

beforeAll(async () => {
  cloud = await startTestCloud({
    updateFolder: updates,
    webFolder: new URL('../dist/renderer', import.meta.url).pathname,
  });
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  if (hasSshServer) server = await serveExampleWebsites(cloud);
  network = await startCompanyNetwork(cloud.origin);
  execFileSync(process.execPath, ['scripts/ai-tools.mjs', join(home, '.local/bin')]);
  const { privateKey } = generateKeyPairSync('ed25519');
  const applications = applicationsFolder(join(home, 'Applications'));
  bundle = packageMacApp(applications, '1.0.0', privateKey);
  publishMacApp(updates, packageMacApp(join(home, 'next'), '1.1.0', privateKey), '1.1.0');
});
afterAll(async () => {
  await app?.stop();
  network?.close();
  await cloud?.close();
  server?.close();
});

const start = (environment: Record<string, string> = {}) =>
  startApp({
    apiOrigin: network.origin,
    program: bundlePlaces(bundle).program,
    profile: app?.profile,
    environment: { HOME: home, ...network.environment, ...environment },
  });

async function signIn() {
  const before = app.opened().length;
  await app.page.getByRole('button', { name: 'Continue in browser' }).click();
  while (app.opened().length === before) await pause(50);
  await app.openLink(await signInLink(cloud.origin, app.opened().at(-1) ?? ''));
}

const bakery = () => app.page.getByRole('button', { name: 'Harbor Bakery', exact: true });
const { say, savedReply } = talkIn(() => ({ cloud, app }) as never);

test('behind a proxy that shows its own certificates, people sign in, converse, work on the server and get updates', async () => {
  for (const [settings, reason] of [
    [{ TRELLANE_SYSTEM_CERTIFICATES: '' }, 'This computer does not trust the certificate'],
    [
      { TRELLANE_SYSTEM_PROXY: 'PROXY 127.0.0.1:1' },
      'The proxy in this computer’s network settings',
    ],
  ] as const) {
    app = await start(settings);
    await signIn();
    await app.page.getByText(reason).waitFor();
    await app.stop();
  }

  app = await start();
  await signIn();
  await app.page.getByText('Harbor Bakery').first().waitFor();
  await connectAiTool(app.page, 'Claude');
  const command = '#command ssh -F .trellane/ssh-config trellane-site pwd';
  if (server) {
    await say(command);
    expect((await savedReply(command)).content).toContain('harborbakery.example/public_html');
  }
  await say('#tool trellane_account {}');
  expect((await savedReply('#tool trellane_account {}')).content).toContain(EXAMPLE_ACCOUNT);
  await openUpdates(app.page);
  await checkForUpdates(app.page);
  await app.page.getByText('1.1.0 is ready and installs when you quit').first().waitFor();
});

test('where the keychain refuses, people work until the app quits, and read why', async () => {
  await app.stop();
  await expect.poll(() => installedVersion(bundle)).toBe('1.1.0');
  app = await start({ TRELLANE_KEYCHAIN: 'refuses' });
  const readRefusal = async (sentence: string) => {
    await app.page.getByText(sentence).waitFor();
    await app.page.getByRole('button', { name: 'OK' }).click();
  };
  await readRefusal('did not let Trellane open your saved sign-in');
  await signIn();
  await readRefusal('did not let Trellane save your sign-in');
  await bakery().click();
  await say('Do you hear me?');
  expect((await savedReply('Do you hear me?')).status).toBe('complete');
  await app.stop();

  app = await start();
  await signIn();
  await bakery().waitFor();
});

test('with every record damaged by a power cut, the app serves as before', async () => {
  await app.stop();
  const names = readdirSync(app.profile, { recursive: true, encoding: 'utf8' });
  const records = names.filter((name) => /^(?!browser\/).*\.json$/.test(name));
  for (const name of records.filter((name) => !name.includes('/cores/')))
    truncateSync(join(app.profile, name));
  app = await start();
  await signIn();
  await bakery().click();
  const command = `#command ${server ? 'ssh -F .trellane/ssh-config trellane-site ' : ''}echo here`;
  await say(command);
  expect((await savedReply(command)).content).toContain('here');
});
