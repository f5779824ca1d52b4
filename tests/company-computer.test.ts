import { execFileSync } from 'node:child_process';
import { generateKeyPairSync } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seedExample } from '../cloud/seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../cloud/test-cloud.ts';
import { bundlePlaces } from '../stand-ins/mac-app/bundle.ts';
import { type RunningApp, startApp } from './support/app.ts';
import { startCompanyNetwork } from './support/company-network.ts';
import { applicationsFolder, packageMacApp, publishMacApp } from './support/mac-app.ts';
import {
  checkForUpdates,
  connectAiTool,
  openUpdates,
  signInLink,
} from './support/signed-in-app.ts';
import { talkIn } from './support/talk.ts';
import { hasSshServer, serveExampleWebsites } from './support/website-server.ts';

const home = mkdtempSync(join(tmpdir(), 'home-'));
const updates = mkdtempSync(join(tmpdir(), 'releases-'));
let cloud: TestCloud;
let network: Awaited<ReturnType<typeof startCompanyNetwork>>;
let server: Awaited<ReturnType<typeof serveExampleWebsites>> | undefined;
let program: string;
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
  ({ program } = bundlePlaces(packageMacApp(applications, '1.0.0', privateKey)));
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
    program,
    profile: app?.profile,
    environment: { HOME: home, ...network.environment, ...environment },
  });

async function signIn() {
  const before = app.opened().length;
  await app.page.getByRole('button', { name: 'Continue in browser' }).click();
  while (app.opened().length === before) await pause(50);
  await app.openLink(await signInLink(cloud.origin, app.opened().at(-1) ?? ''));
}

const { say, savedReply } = talkIn(() => ({ cloud, app }) as never);

test('behind a proxy that shows its own certificates, people sign in, converse, work on the server and get updates', async () => {
  app = await start({ TRELLANE_SYSTEM_CERTIFICATES: '' });
  await signIn();
  await app.page.getByText('This computer does not trust the certificate').waitFor();
  await app.stop();

  app = await start();
  await signIn();
  await app.page.getByText('Harbor Bakery').first().waitFor();
  await connectAiTool(app.page, 'Claude');
  const command = '#command ssh -F .trellane/ssh-config trellane-site pwd';
  if (server) {
    await say(command);
    expect((await savedReply(command)).content).toContain('harborbakery.example/public_html');
  }
  await openUpdates(app.page);
  await checkForUpdates(app.page);
  await app.page
    .getByText(/1\.1\.0.*quit/)
    .first()
    .waitFor();
});
