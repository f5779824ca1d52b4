import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { seedExample } from '../seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../test-cloud.ts';
import { NothingStarted } from '../website-server/index.ts';
import { lostByAccount } from './other-account.ts';

let cloud: TestCloud;
let hostingId: string;
const root = mkdtempSync(join(tmpdir(), 'accounts-'));
const [BAKERY, TRAIL] = ['https://harborbakery.example', 'https://northtrail.example'];

/** What each account of the server opens there. */
const ACCOUNTS: Readonly<Record<string, readonly string[]>> = {
  studio: [BAKERY, TRAIL],
  administrator: [BAKERY, TRAIL, 'https://another.example'],
  bakery: [BAKERY],
  stranger: [],
};

beforeAll(async () => {
  cloud = await startTestCloud();
  await seedExample(cloud.database, cloud.signIn, PASSWORD);
  const folderOf = (url: string) => `/${new URL(url).hostname}`;
  for (const [account, urls] of Object.entries(ACCOUNTS))
    for (const url of urls) mkdirSync(join(root, account, folderOf(url)), { recursive: true });
  const sites = await cloud.database
    .selectFrom('websites')
    .select(['id', 'url', 'hosting_id'])
    .execute();
  hostingId = sites.find(({ url }) => url === BAKERY)?.hosting_id ?? '';
  for (const { id, url } of sites)
    await cloud.database
      .updateTable('websites')
      .set({ status: 'verified', verification: JSON.stringify({ sitePath: folderOf(url) }) })
      .where('id', '=', id)
      .execute();
});
afterAll(() => cloud.close());

test.each([
  ['that opens one of them', 'studio', 'bakery', true],
  ['that opens none of them', 'studio', 'stranger', true],
  ['that opens all of them', 'studio', 'administrator', false],
  ['that opens what the former one does', 'bakery', 'bakery', false],
  ['that opens no less than the former one', 'stranger', 'bakery', false],
  ['after the former one was renamed', 'renamed', 'bakery', false],
  ['while nobody can tell what the former one opens', 'unanswered', 'bakery', true],
])('an account %s takes no website away', async (_, former, username, lost) => {
  const run = async (
    { signIn }: { signIn: { username: string } },
    { command }: { command: string },
  ) => {
    if (!ACCOUNTS[signIn.username])
      throw new NothingStarted('No way in.', { isRefused: signIn.username === 'renamed' });
    const seen = command.replaceAll("-w '/", `-w '${root}/${signIn.username}/`);
    return { exitCode: 0, stdout: execFileSync('sh', ['-c', seen], { encoding: 'utf8' }) };
  };
  const services = { database: cloud.database, servers: { run } } as never;
  const problem = await lostByAccount(services, hostingId, former, { username } as never).catch(
    String,
  );
  expect(Boolean(problem)).toBe(lost);
});
