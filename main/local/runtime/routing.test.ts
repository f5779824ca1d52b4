/*
 * Checks that routing a website rewrites its two templates, restarts it, and can give back exactly
 * what was there. The templates and PHP sockets are real files, while the Local app is simulated
 * in memory, so the tests compare file texts and the list of states that it was told to take.
 * Sockets stay open until the last test has ended, and each website gets a journal folder and an
 * abort signal of its own.
 */
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, statSync, symlinkSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { afterAll, expect, test, vi } from 'vitest';
import { routeContainedLocalWordPress } from './routing.ts';
import { localSite, NGINX, PHP } from './test-local-site.ts';

const ends: (() => void)[] = [];
afterAll(() => {
  for (const end of ends) end();
});

/**
 * Listens where routing will accept it: checkPlaces wants /tmp/trellane-local-php- with letters
 * and digits after it, then work/php.sock, so the folder can't come from tmpdir().
 */
async function phpSocket() {
  const folder = mkdtempSync('/tmp/trellane-local-php-');
  mkdirSync(join(folder, 'work'));
  const socket = join(folder, 'work/php.sock');
  const server = createServer().listen(socket);
  // The socket file need not exist before this event, and checkPlaces looks for it on disk.
  await once(server, 'listening');
  ends.push(() => {
    server.close();
    rmSync(folder, { recursive: true });
  });
  return socket;
}

/** A website and what routes it. */
function routable(...given: Parameters<typeof localSite>) {
  const made = localSite(...given);
  const ending = new AbortController();
  const { signal } = ending;
  const route = async (socket: string, admit = async () => {}) =>
    routeContainedLocalWordPress({
      directory: join(made.site.home, 'routing'),
      site: made.site,
      socket,
      request: made.request,
      signal,
      admit,
    });
  return { ...made, ...made.site, route, cancel: () => ending.abort() };
}

test('the website’s address leads to the prepared copy, and back to what the Local app had', async () => {
  const { path, files, local, route, read } = routable();
  const [first, second] = [await phpSocket(), await phpSocket()];
  const earlier = await route(first);
  expect(read()).toEqual([
    `server {
  root ${JSON.stringify(`${path}/app/trellane-prepared`)}; # "{{root}}" is Local's own
  location ~ \\.php$ { fastcgi_pass unix:${first}; }
}
`,
    `${PHP}
; Trellane: ordinary Local PHP cannot execute the prepared copy.
php_admin_value[open_basedir] = ${JSON.stringify(`${path}/app/public`)}
`,
  ]);
  // The file is replaced as a whole, so its mode has to be carried over from the one that was
  // read.
  expect(statSync(files.php).mode & 0o777).toBe(0o640);
  expect(local.states).toEqual(['halted', 'running']);

  // The second route takes the original texts from the first one's journal and then writes its own
  // attempt there, which is why the first can no longer restore.
  const later = await route(second);
  expect(read()[0]).toContain(`fastcgi_pass unix:${second};`);
  await expect(earlier.restore()).rejects.toThrow('A newer Local route exists.');
  await later.restore();
  expect(read()).toEqual([NGINX, PHP]);
  expect(local.status).toBe('running');
});

test('a website that another profile has routed is led on, and then given back to the Local app', async () => {
  const { home, route, read } = routable();
  await route(await phpSocket());
  // Without the journal the original has to be worked out from the routed texts: the PHP limit is
  // cut off the end, and the socket becomes php again.
  rmSync(join(home, 'routing'), { recursive: true });
  const socket = await phpSocket();
  const { restore } = await route(socket);
  expect(read()[0]).toContain(`fastcgi_pass unix:${socket};`);
  await restore();
  expect(read()).toEqual([NGINX, PHP]);
});

test.each(['running', 'halted'])(
  'a route that is refused at any moment leaves a %s website as it was',
  async (status) => {
    const socket = await phpSocket();
    // Admission is asked six times: before the journal is written, before the stop, before each of
    // the two templates, before the start and after it. Refused at 1, nothing has been touched;
    // refused at 4, nginx is already rewritten and must be put back.
    for (let refused = 1; refused <= 6; refused++) {
      const { local, route, read } = routable(status);
      let asked = 0;
      const routing = route(socket, async () => {
        if (++asked === refused) throw new Error('Access was withdrawn.');
      });
      await expect(routing).rejects.toThrow('Local routing could not be completed.');
      expect([...read(), local.status]).toEqual([NGINX, PHP, status]);
    }
  },
);

test('a start that is given up while Local is busy with it is undone afterwards', async () => {
  const { local, route, read, cancel } = routable('halted');
  // Two answers of 'starting' follow the start, so the abort falls while changeRoute still waits,
  // and restoring has to wait for Local to settle before it can stop the website.
  local.patience = 2;
  const routing = route(await phpSocket());
  // Attached before the cancelling, so that the rejection has a handler when it comes.
  const refused = expect(routing).rejects.toThrow('aborted');
  await vi.waitFor(() => expect(local.states).toEqual(['running']));
  cancel();
  await refused;
  expect([...read(), local.status]).toEqual([NGINX, PHP, 'halted']);
});

test('what the person has edited stays, and nothing is put over it', async () => {
  const { files, route, read } = routable();
  const socket = await phpSocket();
  const { restore } = await route(socket);
  // The added line makes the text differ from original, before and after alike, so neither
  // restoring nor a new route may write over it.
  writeFileSync(files.php, `${read()[1]}; my own\n`);
  const edited = read();
  await expect(restore()).rejects.toThrow('Local configuration was edited.');
  await expect(route(socket)).rejects.toThrow('Local configuration contains edits.');
  expect(read()).toEqual(edited);
});

test('only one change is made at a time', async () => {
  const { route } = routable();
  const socket = await phpSocket();
  // The lock is taken within this call, before anything is awaited, so the next call is sure to
  // meet it.
  const first = route(socket);
  await expect(route(socket)).rejects.toThrow('This Local route is already changing.');
  await first;
});

test.each([
  ['two roots', () => routable('running', `${NGINX}root "{{root}}";`), 'needs inspection'],
  ['no PHP', () => routable('running', 'root "{{root}}";'), 'needs inspection'],
  ['a busy website', () => routable('starting'), 'Let Local finish its current operation'],
  ['a name with a dollar', () => routable('running', NGINX, '$uri'), 'could not be verified'],
  [
    'a linked copy',
    () => {
      const site = routable();
      const prepared = join(site.path, 'app/trellane-prepared');
      rmSync(prepared, { recursive: true });
      symlinkSync('/etc', prepared);
      return site;
    },
    'The Local candidate is linked.',
  ],
  [
    'a linked template',
    () => {
      const site = routable();
      rmSync(site.files.php);
      symlinkSync('/etc/hostname', site.files.php);
      return site;
    },
    'Local configuration is linked or replaced.',
  ],
])('refuses %s before anything stops', async (_case, make, refusal) => {
  const { local, route } = make();
  await expect(route(await phpSocket())).rejects.toThrow(refusal);
  // Each case fails in prepareRoute, ahead of the first request to stop the website.
  expect(local.states).toEqual([]);
});

test('refuses a socket that is none of ours', async () => {
  const { home, route } = routable();
  // This one really listens, but its path lacks the form that checkPlaces asks for.
  const socket = join(home, 'php.sock');
  const server = createServer().listen(socket);
  await once(server, 'listening');
  await expect(route(socket)).rejects.toThrow('could not be verified');
  server.close();
});
