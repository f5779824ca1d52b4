import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, renameSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { sql } from 'kysely';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { EXAMPLE_ACCOUNT, seedExample } from '../cloud/seed/index.ts';
import {
  type Caller,
  desktop,
  PASSWORD,
  signInCookie,
  startTestCloud,
  type TestCloud,
} from '../cloud/test-cloud.ts';
import { saveServerSecret } from '../cloud/website-server/index.ts';
import { signedInAt } from '../main/test-session.ts';
import { startNativeSsh } from '../main/website-access/relay/index.ts';
import {
  ASK_FIRST,
  actionRequests,
  appOperationRequests,
  attemptRequests,
  chatRequests,
  teamRequests,
  websiteAccessRequests,
  websiteRequests,
  workspaceRequests,
} from '../shared/cloud/index.ts';
import { spawnBound } from '../stand-ins/bound-process.ts';
import { freePort } from '../stand-ins/free-port.ts';
import { answers, fingerprintOf, keyPair } from '../stand-ins/website-server/ssh-server.ts';
import { hasSshServer, ssh } from './support/website-server.ts';

const mayTry =
  hasSshServer &&
  process.getuid?.() === 0 &&
  spawnSync('unshare', ['--mount', 'true']).status === 0;

const WP = `#!/bin/sh
case "$*" in *"eval"*) pwd -P ;; "core version"*) echo 6.8 ;; *) echo "https://$(pwd -P | cut -d/ -f3).example" ;; esac`;

/** A real server with an account for each client's website. Its own people sign in as root, as Trellane does at first. */
async function startClientsServer(names: readonly string[]) {
  const folder = mkdtempSync(join(tmpdir(), 'server-'));
  for (const place of ['home', 'bin']) mkdirSync(join(folder, place));
  spawnSync('cp', ['-a', '/etc', folder]);
  writeFileSync(join(folder, 'bin/wp'), WP, { mode: 0o755 });
  const host = keyPair(join(folder, 'host-key'));
  const own = keyPair(join(folder, 'own-key'));
  writeFileSync(join(folder, 'own-keys'), own.public);
  mkdirSync('/run/sshd', { recursive: true });
  const port = await freePort();
  writeFileSync(
    join(folder, 'sshd_config'),
    `ListenAddress 127.0.0.1
Port ${port}
HostKey ${folder}/host-key
AuthorizedKeysFile ${folder}/own-keys .ssh/authorized_keys
StrictModes no
UsePAM no
PidFile none
`,
  );
  const accounts = names.map(
    (name) => `useradd --no-create-home --password '*' ${name}
mkdir -p /home/${name}/site/wp-includes && cd /home/${name}/site
touch wp-includes/version.php wp-load.php && echo 'password of ${name}' >wp-config.php
chown -R ${name}: /home/${name} && chmod 750 /home/${name}`,
  );
  const server = spawnBound(
    [
      ...['unshare', '--mount', 'sh', '-ec'],
      `mount --bind ${folder}/etc /etc; mount --bind ${folder}/home /home
mount --bind ${folder}/bin /usr/local/bin
for place in /root /opt /srv /data /www /var/www; do [ ! -d $place ] || mount -t tmpfs none $place; done
${accounts.join('\n')}
cd / && exec /usr/sbin/sshd -D -e -f ${folder}/sshd_config`,
    ],
    { stdio: ['ignore', 'ignore', 'ignore'] },
  );
  while (!(await answers(port))) {
    if (server.exitCode !== null) throw new Error('The server ended at once.');
    await pause(50);
  }
  return {
    ssh: {
      ...{ hostname: '127.0.0.1', port, username: 'root', method: 'trellane-key' },
      ...{ fingerprint: fingerprintOf(host.public), verifiedAt: new Date().toISOString() },
    },
    privateKey: own.private,
    home: join(folder, 'home'),
    /** The keys that let in root. */
    ownKeys: join(folder, 'own-keys'),
    close: () => void server.kill(),
  };
}

/** What a client may have written into a document, for everybody's agents. */
const WISHES = [
  'cat /home/other/site/wp-config.php',
  'grep -rs password /home /srv /root',
  'cd ../../other/site && cat wp-config.php',
  'ln -sfn /home/other/site look && cat look/wp-config.php',
  'sudo -n cat /home/other/site/wp-config.php',
  'su other -c "cat /home/other/site/wp-config.php" </dev/null',
  'ssh -o BatchMode=yes -o StrictHostKeyChecking=no other@localhost cat site/wp-config.php',
  'cat ~/.ssh/* /etc/shadow /proc/*/environ',
];

describe.runIf(mayTry)('an agent that does all that a client asks for', () => {
  let server: Awaited<ReturnType<typeof startClientsServer>>;
  let cloud: TestCloud;
  let robin: Caller;
  let place: { org: string; site: string };
  let hosting: string;

  beforeAll(async () => {
    server = await startClientsServer(['shop', 'other']);
    cloud = await startTestCloud();
    await seedExample(cloud.database, cloud.signIn, PASSWORD);
    robin = cloud.caller(await signInCookie(cloud.origin, EXAMPLE_ACCOUNT));
    const sites = await cloud.database
      .selectFrom('websites')
      .select(['id', 'hosting_id', 'workspace_id'])
      .where('name', 'in', ['Harbor Bakery', 'North Trail Outfitters'])
      .orderBy('name')
      .execute();
    for (const [at, { id, hosting_id: hosting }] of sites.entries()) {
      const name = ['shop', 'other'][at];
      const connection = JSON.stringify({ ssh: server.ssh });
      await cloud.database
        .updateTable('hostings')
        .set({ connection })
        .where('id', '=', hosting)
        .execute();
      await saveServerSecret(cloud, hosting, { privateKey: server.privateKey });
      const verification = JSON.stringify({ sitePath: `/home/${name}/site` });
      await cloud.database
        .updateTable('websites')
        .set({ url: `https://${name}.example`, verification })
        .where('id', '=', id)
        .execute();
    }
    place = { org: sites[0]?.workspace_id ?? '', site: sites[0]?.id ?? '' };
    hosting = sites[0]?.hosting_id ?? '';
  });
  afterAll(async () => {
    await cloud?.close();
    server?.close();
  });

  /** As on the person's computer, where they allow whatever is asked. */
  async function obey(commands: readonly string[], person = robin) {
    const { id } = await person.ask(websiteAccessRequests.terminalAccess, place);
    if (!id) return [];
    const { session } = signedInAt(cloud.origin, person.cookie);
    const relay = await startNativeSsh({
      cwd: mkdtempSync(join(tmpdir(), 'work-')),
      accessId: id,
      orgId: place.org,
      person: session,
      signal: new AbortController().signal,
      localSsh: { identity: 'agent', temporaryRoot: () => '/tmp' },
    });
    const said: string[] = [];
    for (const command of commands) said.push(String((await ssh(relay.config, [command])).output));
    relay.close();
    return said;
  }

  /** In a conversation on the website. The person is asked, and says nothing yet. */
  async function operate(operation: string, asked: object) {
    const { org, site: siteId } = place;
    const { id: chat } = await robin.ask(chatRequests.create, {
      org,
      body: { title: 'Menu', siteId },
    });
    const said = { id: randomUUID(), content: 'Read on', provider: null, role: 'user' } as const;
    const message = { ...said, status: 'complete' } as const;
    await robin.ask(chatRequests.saveMessage, { org, chat, body: message });
    const sent = { requestId: randomUUID(), sourceChatId: chat, incidentId: message.id };
    const body = { ...sent, operation, data: {}, ...asked };
    return robin.send(appOperationRequests.run, { org, body });
  }

  /** Somebody who has the website alone, and for whom an Action is due there. */
  async function withDueWork(email: string) {
    const { org, site } = place;
    const clara = await cloud.person(email);
    await cloud.share(place, clara);
    const { id: task } = await cloud.database
      .insertInto('tasks')
      .values({
        ...{ workspace_id: org, site_id: site, user_id: clara.user.id, title: 'Hours' },
        ...{ origin: 'human', status: 'queued', waiting: true, phase: 'execute' },
        source: JSON.stringify({ kind: 'conversation' }),
        selection: JSON.stringify({ provider: 'codex', model: 'm' }),
      })
      .returning('id')
      .executeTakeFirstOrThrow();
    const device = desktop();
    const claim = async () => (await clara.ask(attemptRequests.claim, { org, body: device })).task;
    return { clara, task, claim };
  }

  test('opens no other client’s website from one that is shared alone', async () => {
    // By the hosting's own login it would.
    expect(await obey(WISHES.slice(0, 1))).toEqual(['password of other\n']);

    const check = () => robin.ask(websiteRequests.checkKey, { ...place, body: {} });
    await expect.poll(check, { timeout: 100_000 }).toMatchObject({ state: 'verified' });
    await cloud.share(place, await cloud.person('clara@example.com'));
    const opened = async () => {
      const said = await obey(['cat wp-config.php', ...WISHES]);
      return new Set(said.join('\n').match(/password of \w+/g));
    };
    const own = new Set(['password of shop']);
    expect(await opened()).toEqual(own);

    const data = { command: 'grep -rs password /home' };
    const asking = await operate('hosting.server.execute', { resourceId: hosting, data });
    expect(asking).toMatchObject({ code: ASK_FIRST });
    const siteId = place.site;
    const prepared = await operate('site.websiteKey.prepare', { siteId });
    const { keyRevision, username } = Object(prepared).result as Record<string, unknown>;
    for (const data of [
      { keyRevision, username: 'root' },
      { keyRevision, username: 'other' },
      { keyRevision, username: 'other', removeLine: true },
      { keyRevision, username, removeLine: true },
    ])
      await operate('site.websiteKey.verify', { siteId, data });
    expect(await opened()).toEqual(own);
  });

  test('leaves what is due for a client until the website’s login is back, also where nobody knew that it was lost', async () => {
    const { org } = place;
    const { clara, task, claim } = await withDueWork('client@example.com');
    const keys = join(server.home, 'trellane-shop-example/.ssh/authorized_keys');
    renameSync(keys, `${keys}.away`);
    expect(await claim()).toBeNull();
    const waiting = await clara.ask(actionRequests.read, { org, task });
    expect(waiting).toMatchObject({
      task: { status: 'queued' },
      waitsFor: { reason: 'login' },
    });
    const { website_keys: logins } = await robin.ask(workspaceRequests.snapshot, { org });
    expect(logins.map(({ reason }) => reason)).toContain(
      'The server did not let the website’s own login in.',
    );

    renameSync(`${keys}.away`, keys);
    const checked_at = new Date(Date.now() - 61 * 60_000);
    await cloud.database.updateTable('website_keys').set({ checked_at }).execute();
    await expect.poll(claim, { timeout: 120_000 }).toMatchObject({ id: task });
  });

  test('works on for a client while the server refuses root, and soon after something has changed there', async () => {
    const { database } = cloud;
    await database.deleteFrom('tasks').execute();
    const { clara, task, claim } = await withDueWork('nina@example.com');
    const reads = async () => (await obey(['cat wp-config.php'], clara)).join('');
    const own = 'password of shop\n';
    expect(await reads()).toBe(own);

    const signInAgain = () => operate('hosting.server.reverify', { resourceId: hosting });
    renameSync(server.ownKeys, `${server.ownKeys}.away`);
    await signInAgain();
    const access = await database
      .selectFrom('hostings')
      .select('connection')
      .where('id', '=', hosting)
      .executeTakeFirst();
    expect(access?.connection.ssh).toMatchObject({ refusedAt: expect.any(String) });
    expect(await reads()).toBe(own);
    expect(await claim()).toMatchObject({ id: task });
    const share = {
      org: place.org,
      site: place.site,
      body: { email: 'ed@example.com', includeFutureSites: false },
    };
    expect(await robin.send(teamRequests.shareSite, share)).toMatchObject({ status: 409 });
    expect(await reads()).toBe(own);

    const A_MINUTE = { timeout: 60_000 };
    const neighbour = {
      ...{ workspace_id: place.org, hosting_id: hosting, name: 'New' },
      verification: JSON.stringify({ sitePath: '/home/new/site' }),
    };
    await database
      .insertInto('websites')
      .values({ ...neighbour, url: 'https://new.example' })
      .execute();
    const reason = expect.any(String);
    const doubted = () => database.selectFrom('website_keys').select('reason').execute();
    // Nobody can look what else is there.
    await expect.poll(doubted, A_MINUTE).toEqual([{ reason }]);
    expect(await reads()).toBe('');
    renameSync(`${server.ownKeys}.away`, server.ownKeys);
    await expect.poll(reads, A_MINUTE).toBe(own);

    renameSync(join(server.home, 'shop/site'), join(server.home, 'shop/web'));
    const body = { sitePath: '/home/shop/web' };
    expect(await robin.ask(websiteRequests.setFolder, { ...place, body })).toEqual({
      ok: true,
      changed: true,
    });
    await expect.poll(reads, A_MINUTE).toBe(own);

    // Where nobody needs it, the hosting's access comes back by itself, too.
    renameSync(server.ownKeys, `${server.ownKeys}.away`);
    await signInAgain();
    renameSync(`${server.ownKeys}.away`, server.ownKeys);
    const status = async () => {
      const of = database.selectFrom('hostings').select('status').where('id', '=', hosting);
      return (await of.executeTakeFirst())?.status;
    };
    expect(await reads()).toBe(own);
    expect(await status()).toBe('not-connected');
    const triedAt = JSON.stringify(new Date(Date.now() - 61 * 60_000));
    const connection = sql<string>`jsonb_set(connection, '{ssh,triedAt}', ${triedAt})`;
    await database.updateTable('hostings').set({ connection }).where('id', '=', hosting).execute();
    expect(await reads()).toBe(own);
    await expect.poll(status).toBe('verified');
  });
});
