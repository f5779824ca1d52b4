/*
 * Tries the website logins against real Linux accounts on a make-believe server, whose `/etc`,
 * `/home` and `/usr/local/bin` lie in a temporary folder. Each command runs through `onServer`,
 * which mounts those folders for that command alone, while the records live in a test cloud whose
 * `servers.run` leads to `onServer`. The tests share one website, its login and the server's
 * folders, and run in order: the first has the login made, the later ones start from it, and the
 * last removes it. A test that changes folders must therefore put them back for the next.
 */
import { spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { chmodSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { Access } from '../../rights/index.ts';
import { tryForWaiting } from '../../schedules/index.ts';
import { seedExample } from '../../seed/index.ts';
import { PASSWORD, startTestCloud, type TestCloud } from '../../test-cloud.ts';
import {
  NothingStarted,
  type ServerPlace,
  saveServerSecret,
  serverFor,
  serverOf,
} from '../../website-server/index.ts';
import { setFolder } from '../environment.ts';
import { tryRefused } from '../refused-access.ts';
import { checkKey, lookAgain, lookAtDoubted, reasonOfKey } from './index.ts';

const system = mkdtempSync(join(tmpdir(), 'server-'));
/**
 * `eval` answers with the real path of the folder, so a folder that is only a link shows where it
 * leads.
 */
const WP = `#!/bin/sh
case "$*" in *"eval"*) pwd -P ;; "core version"*) echo 6.8 ;; *) echo https://shop.example ;; esac`;

/** This computer's own accounts and websites are none of the server's. */
function onServer(username: string, command: string) {
  const places = ['/etc', '/home', '/usr/local/bin'];
  // What a command changes in these places lands in `system` and is there for the next command,
  // though the mounts themselves end with each one.
  const mounts = places.map((place) => `mount --bind ${system}${place} ${place}`).join(' && ');
  const hidden = '/root /opt /srv /data /www /var/www';
  // The test for a missing folder succeeds by itself, so the loop ends well and the `&&` chain
  // goes on to `su`.
  const hide = `for place in ${hidden}; do [ ! -d $place ] || mount -t tmpfs none $place; done`;
  // `sh -c` takes the username as `$0` and the command as `$1`, so neither has to be quoted into
  // this text.
  const asThem = `${mounts} && ${hide} && exec su - "$0" -s /bin/sh -c "$1"`;
  const args = ['--mount', 'sh', '-c', asThem, username, command];
  const { status, stdout, stderr } = spawnSync('unshare', args, { encoding: 'utf8' });
  return { exitCode: status, stdout, stderr };
}

/** A look goes on where nobody waits for it any more. */
const LATE = { timeout: 30_000 };

let cloud: TestCloud;
let services: Parameters<typeof checkKey>[0];
let site: { id: string; hosting_id: string; workspace_id: string };
/**
 * Mounting needs root and a mount namespace of its own; where either is denied, the whole suite is
 * skipped.
 */
const mayTry = process.getuid?.() === 0 && spawnSync('unshare', ['--mount', 'true']).status === 0;

describe.runIf(mayTry)('the login that was made for a website on a server', () => {
  beforeAll(async () => {
    for (const place of ['home', 'usr/local/bin'])
      mkdirSync(join(system, place), { recursive: true });
    // `-a` keeps owners and modes, and `useradd` below then writes to this copy instead of the
    // computer's own account files.
    spawnSync('cp', ['-a', '/etc', system]);
    writeFileSync(join(system, 'usr/local/bin/wp'), WP);
    chmodSync(join(system, 'usr/local/bin/wp'), 0o755);
    // Mode 750 closes each home to the other account. The tests open or move these folders to
    // change what the login can reach.
    onServer(
      'root',
      `for name in shop other; do
        useradd --no-create-home $name && mkdir -p /home/$name/site/wp-includes
        cd /home/$name/site && touch wp-includes/version.php wp-config.php wp-load.php
        chown -R $name: /home/$name && chmod 750 /home/$name
      done`,
    );

    cloud = await startTestCloud();
    await seedExample(cloud.database, cloud.signIn, PASSWORD);
    const { database, secrets } = cloud;
    // Only the username decides who runs the command; the key or password is not looked at. The
    // line break before the brace ends the command, whatever it ends with.
    const run = async ({ signIn, folder }: ServerPlace, { command }: { command: string }) =>
      onServer(signIn.username, `cd '${folder}' && { ${command}\n}`);
    services = {
      database,
      secrets,
      servers: { run, endLapsed() {}, async untilEnded() {} },
    } as never;
    const sites = await database
      .selectFrom('websites')
      .select(['id', 'hosting_id', 'workspace_id'])
      .where('name', 'in', ['Harbor Bakery', 'Orchard Lane'])
      .execute();
    // The query sets no order, so either website may become the shop. Both get their address and
    // folder below.
    const [own, other] = sites;
    if (!own?.hosting_id || !other) throw new Error('The example has no two websites.');
    site = { ...own, hosting_id: own.hosting_id };
    const proof = { fingerprint: 'SHA256:one', verifiedAt: new Date().toISOString() };
    // With root as the hosting's access, `isMade` holds for `trellane-shop-example`, so `letIn`
    // goes through `create-site-login.sh` and not `place-key.sh`.
    const ssh = { hostname: 'server', port: 22, username: 'root', ...proof };
    await database
      .updateTable('hostings')
      .set({ connection: JSON.stringify({ ssh }) })
      .where('id', '=', site.hosting_id)
      .execute();
    await saveServerSecret(cloud, site.hosting_id, { password: 'secret' });
    for (const [{ id }, name] of [
      [own, 'shop'],
      [other, 'other'],
    ] as const)
      await database
        .updateTable('websites')
        .set({
          hosting_id: site.hosting_id,
          status: 'verified',
          url: `https://${name}.example`,
          verification: JSON.stringify({ sitePath: `/home/${name}/site` }),
        })
        .where('id', '=', id)
        .execute();
  });
  afterAll(() => cloud?.close());

  /** By which login people with the hosting work there, and those with the website alone. */
  async function logins() {
    const grant = { access: 'operate', site_id: null, hosting_id: null, is_given: true } as const;
    const alone = new Access(site.workspace_id, undefined, [{ ...grant, site_id: site.id }]);
    // People with the hosting come first. `[own, undefined]` means that work goes on by the login
    // but those with the website alone are kept out; `['root', undefined]` means that work is back
    // on the hosting's access.
    const places = [await serverOf(services, site.id), await serverFor(services, alone, site)];
    return places.map((place) => place?.signIn.username);
  }
  const own = 'trellane-shop-example';

  /** What people with the hosting read of it, and others. */
  async function reasons() {
    const key = await cloud.database
      .selectFrom('website_keys')
      .selectAll()
      .where('site_id', '=', site.id)
      .executeTakeFirstOrThrow();
    return [true, false].map((opensHosting) => reasonOfKey(key, opensHosting));
  }

  test('goes on where people with the website alone have put something beside it, and lets only them out', async () => {
    expect(await checkKey(services, site.id)).toEqual({ state: 'verified' });
    expect(await logins()).toEqual([own, own]);

    // A second `wp-config.php` under the same account counts as another website there.
    onServer('shop', 'mkdir /home/shop/old && touch /home/shop/old/wp-config.php');
    // A look that places nothing, a check that may place the login again, and one more look must
    // give the same answer and leave the login to people with the hosting.
    for (const look of [lookAgain, checkKey, lookAgain]) {
      expect(await look(services, site.id)).toMatchObject({ state: 'not-isolated' });
      expect(await logins()).toEqual([own, undefined]);
    }
    // A shared account sets no `reaches`, so `reasonOfKey` adds no cure and both read the same
    // sentence.
    expect(await reasons()).toEqual(
      Array(2).fill('This website shares its server account with others.'),
    );
    onServer('shop', 'rm -r /home/shop/old');
    expect(await lookAgain(services, site.id)).toEqual({ state: 'verified' });
    expect(await logins()).toEqual([own, own]);
  });

  test('comes back by itself for people with the website alone once a neighbour’s folder is closed again', async () => {
    const { database } = cloud;
    // Compared with `toEqual`, so an answer that also carried the folders in `reaches` would not
    // match.
    const open = { state: 'not-isolated', reason: expect.stringContaining('can also read') };
    // Lets time pass by moving the last check back: `after(9, begin)` acts as if the login had
    // been checked nine minutes ago.
    const after = async (minutes: number, look: () => Promise<unknown>) => {
      const checked_at = new Date(Date.now() - minutes * 60_000);
      await database.updateTable('website_keys').set({ checked_at }).execute();
      await look();
    };
    const begin = () => tryRefused(services, site.id, 'guest');
    const waiting = () => tryForWaiting(services);
    onServer('root', 'chmod 755 /home/other');
    expect(await lookAgain(services, site.id)).toEqual(open);
    expect(await logins()).toEqual([own, undefined]);
    const [managers, others] = await reasons();
    expect([managers, others]).toEqual([
      expect.stringContaining('close /home/other/site to'),
      expect.not.stringContaining('/home'),
    ]);

    // It was away meanwhile, which is no reason to take it from the server.
    await database.updateTable('website_keys').set({ state: 'failed' }).execute();
    expect(await lookAgain(services, site.id)).toEqual(open);
    // A failed login does not return to work while it still opens the neighbour's folder, so here
    // people with the hosting go in as root.
    expect(await logins()).toEqual(['root', undefined]);

    onServer('root', 'chmod 750 /home/other');
    // Nine minutes are too soon for another look and eleven are enough. It goes on in the
    // background, hence the poll.
    await after(9, begin);
    expect(await logins()).toEqual(['root', undefined]);
    await after(11, begin);
    await expect.poll(logins, LATE).toEqual([own, own]);

    // The neighbour is closed by now, so a look would clear this state. That it stays shows that
    // none has done so.
    await database.updateTable('website_keys').set({ state: 'too-wide' }).execute();
    // Nothing waits for the login yet. The same 61 minutes bring it back below, once a queued task
    // is waiting, and 59 do not.
    await after(61, waiting);
    expect(await logins()).toEqual([own, undefined]);
    const place = { workspace_id: site.workspace_id, site_id: site.id };
    const { user_id } = await database
      .selectFrom('members')
      .select('user_id')
      .executeTakeFirstOrThrow();
    await database
      .insertInto('resource_grants')
      .values({ ...place, user_id, access: 'operate' })
      .execute();
    await database
      .insertInto('tasks')
      .values({
        ...{ ...place, user_id, title: 'Hours', origin: 'human', status: 'queued', waiting: true },
        source: JSON.stringify({ kind: 'conversation' }),
      })
      .execute();
    await after(59, waiting);
    expect(await logins()).toEqual([own, undefined]);
    await after(61, waiting);
    await expect.poll(logins, LATE).toEqual([own, own]);
  });

  test('stays open to people with the website alone while only the hosting’s access can’t look', async () => {
    // `problemOf` looks as root first, and that error passes through it to `looked`, which records
    // it with `isNew: false`. The answer is `failed`, yet both kinds of people keep the login.
    const run = async (...[place, command]: Parameters<typeof services.servers.run>) => {
      if (place.signIn.username === 'root') throw new NothingStarted('Refused.');
      return services.servers.run(place, command);
    };
    const away = { ...services, servers: { ...services.servers, run } } as typeof services;
    expect(await lookAgain(away, site.id)).toEqual({ state: 'failed', reason: 'Refused.' });
    expect(await logins()).toEqual([own, own]);
  });

  // The folder stays with its account, so `mayWrite` still holds and the login goes along.
  const RENAMED = 'mv /home/shop/site /home/shop/new';
  // The files pass to an account whose home is closed to the login, so `followFolder` gives it up.
  const MOVED = 'mv /home/shop/site /home/new/site; chown -R new: /home/new; chmod 750 /home/new';
  // Puts another website into the shop's old folder. After a mere rename its account then holds
  // two, which shuts out people with the website alone.
  const TAKEN = 'cp -a /home/other/site /home/shop/site; chown -R shop: /home/shop/site';
  test.each([
    { folder: '/home/shop/new', change: RENAMED, by: [own, own] },
    { folder: '/home/shop/new', change: `${RENAMED}; ${TAKEN}`, by: [own, undefined] },
    { folder: '/home/new/site', change: MOVED, by: ['root', undefined] },
    { folder: '/home/new/site', change: `${MOVED}; ${TAKEN}`, by: ['root', undefined] },
  ])(
    'goes along to $folder where it fits, and opens it to people with the website alone once a look has shown that: $change',
    async ({ folder, change, by }) => {
      const { database } = cloud;
      const place = { org: site.workspace_id, site: site.id };
      const clara = await cloud.person(`${randomUUID()}@shop.example`);
      await cloud.share(place, clara);
      // The account `new` outlasts the first case, so `useradd` fails in the later ones; the
      // semicolons let the rest run all the same.
      onServer(
        'root',
        `useradd --no-create-home new; mkdir -p /home/new; cp -a /home/shop /etc/was`,
      );
      // The exit code tells only of the last command in the chain, so an earlier failure would
      // show on stderr alone.
      expect(onServer('root', change).stderr).toBe('');

      const stays = by[0] === own;
      expect(await setFolder(services, site.id, folder)).toEqual({
        ...{ ok: true, changed: true },
        ...(!stays && { waiting: [clara.user.name] }),
      });
      // Until a look has judged the new folder, people with the website alone are kept out even
      // where the login goes along.
      expect(await logins()).toEqual([by[0], undefined]);
      await lookAtDoubted(services);
      expect(await logins()).toEqual(by);
      const isThere = () => onServer('root', `id ${own}`).exitCode === 0;
      // A login that was given up is removed from the server in the background, after `setFolder`
      // has answered.
      await expect.poll(isThere, LATE).toBe(stays);

      onServer('root', 'rm -r /home/shop /home/new; mv /etc/was /home/shop');
      const back = await setFolder(services, site.id, '/home/shop/site');
      expect(back).toEqual({ ok: true, changed: true });
      // Otherwise the next case would find this person among those waiting, too.
      await database.deleteFrom('resource_grants').where('user_id', '=', clara.user.id).execute();
      expect(await checkKey(services, site.id)).toEqual({ state: 'verified' });
    },
  );

  test('is never that of another website to which its folder leads by now', async () => {
    // The shop's account needs no right in the other folder to put a link to it in place of its
    // own.
    onServer(
      'shop',
      'mv /home/shop/site /home/shop/mine && ln -s /home/other/site /home/shop/site',
    );
    expect(await checkKey(services, site.id)).toMatchObject({ state: 'failed' });
    expect(await logins()).toEqual([own, undefined]);

    // Nor where it has yet to be made.
    const { database } = cloud;
    // With no saved login, `prepared` also asks `takenFolder` where the look itself finds nothing.
    // A problem from either ends it before a key is made, so work stays with root.
    await database.deleteFrom('website_keys').execute();
    expect(onServer('root', `userdel --force ${own}; rm -r /home/${own}`).exitCode).toBe(0);
    expect(await checkKey(services, site.id)).toMatchObject({ state: 'not-isolated' });
    expect(await logins()).toEqual(['root', undefined]);
  });
});
