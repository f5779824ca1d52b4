/*
 * Runs `routeContainedLocalWordPress` on real template files and listening sockets, and stands in
 * only for the Local app's answers. `localSite` builds a website in a temporary home, and its
 * `route` and `request` share one `status`, so a test can see what was stopped and started. Tests
 * compare the text of both templates and that status before and after a route, a restore or a
 * refusal. Sockets stay open until the last test has ended.
 */
import { once } from 'node:events';
import {
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { LOCAL_QUERIES } from '../local-app/index.ts';
import { routeContainedLocalWordPress } from './routing.ts';
import type { LocalRequest } from './site-state.ts';

/**
 * The placeholder stands twice, once in the directive and once in a remark. The first test expects
 * only the directive to change.
 */
const NGINX = `server {
  root "{{root}}"; # "{{root}}" is Local's own
  location ~ \\.php$ { fastcgi_pass php; }
}
`;
const PHP = '[www]\nlisten = {{listen}}\n';

const ends: (() => void)[] = [];
afterAll(() => {
  for (const end of ends) end();
});

/**
 * Waits for `listening`, since the socket's file is there only from then on. Its folder lies
 * straight under `/tmp`, and the last test shows that a socket in another place is refused.
 */
async function phpSocket() {
  const folder = mkdtempSync('/tmp/trellane-local-php-');
  mkdirSync(join(folder, 'work'));
  const socket = join(folder, 'work/php.sock');
  const server = createServer().listen(socket);
  await once(server, 'listening');
  ends.push(() => {
    server.close();
    rmSync(folder, { recursive: true });
  });
  return socket;
}

/** A website in the Local app, as far as it can be asked for and has templates. */
function localSite(status = 'running', nginx = NGINX, name = "Tom's 'Bread' & more") {
  // The temporary folder can itself be reached by a link, as on macOS, so its real path is taken
  // before other paths are built on it.
  const home = realpathSync(mkdtempSync(join(tmpdir(), 'home-')));
  const path = join(home, 'Local Sites', name);
  const files = {
    nginx: join(path, 'conf/nginx/site.conf.hbs'),
    php: join(path, 'conf/php/php-fpm.d/www.conf.hbs'),
  };
  mkdirSync(join(path, 'app/trellane-prepared'), { recursive: true });
  for (const file of Object.values(files)) mkdirSync(dirname(file), { recursive: true });
  writeFileSync(files.nginx, nginx);
  writeFileSync(files.php, PHP);
  // A mode that a newly written file would not usually get, so the first test can tell that
  // routing keeps it.
  chmodSync(files.php, 0o640);

  const local = { status, states: [] as string[] };
  // Answers the location with the shortened path and no final slash, while `route` passes the
  // whole path and a slash. Both must count as the same website. A start sets `running`; whatever
  // else is asked sets `halted`.
  const request: LocalRequest = async ({ query }) => {
    if (query === LOCAL_QUERIES.siteLocation) {
      const site = { id: 'a1', path: `~/Local Sites/${name}`, url: 'http://bread.local' };
      return { data: { site: { ...site, status: local.status } } };
    }
    local.status = query === LOCAL_QUERIES.startSite ? 'running' : 'halted';
    local.states.push(local.status);
  };
  const ending = new AbortController();
  const route = async (socket: string, admit = async () => {}) =>
    routeContainedLocalWordPress({
      directory: join(home, 'routing'),
      site: { id: 'a1', path, url: 'http://bread.local/', home },
      socket,
      request,
      signal: ending.signal,
      admit,
    });
  const read = () => [readFileSync(files.nginx, 'utf8'), readFileSync(files.php, 'utf8')];
  return { home, path, files, local, route, read };
}

test('the website’s address leads to the prepared copy, and back to what the Local app had', async () => {
  const { path, files, local, route, read } = localSite();
  const [first, second] = [await phpSocket(), await phpSocket()];
  const earlier = await route(first);
  // The name's apostrophes and ampersand must reach both files unescaped within the double quotes.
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
  expect(statSync(files.php).mode & 0o777).toBe(0o640);
  expect(local.states).toEqual(['halted', 'running']);

  const later = await route(second);
  expect(read()[0]).toContain(`fastcgi_pass unix:${second};`);
  // The earlier route may not undo the later one. The later restore then leads to the original
  // templates, not to the first route's.
  await expect(earlier.restore()).rejects.toThrow('A newer Local route exists.');
  await later.restore();
  expect(read()).toEqual([NGINX, PHP]);
  expect(local.status).toBe('running');
});

test.each(['running', 'halted'])(
  'a route that is refused at any moment leaves a %s website as it was',
  async (status) => {
    const socket = await phpSocket();
    // Each round refuses one call of `admit` on a fresh website. A route that asked fewer than six
    // times would succeed in the last round and fail this test.
    for (let refused = 1; refused <= 6; refused++) {
      const { local, route, read } = localSite(status);
      let asked = 0;
      const routing = route(socket, async () => {
        if (++asked === refused) throw new Error('Access was withdrawn.');
      });
      await expect(routing).rejects.toThrow('Local routing could not be completed.');
      expect([...read(), local.status]).toEqual([NGINX, PHP, status]);
    }
  },
);

test('what the person has edited stays, and nothing is put over it', async () => {
  const { files, route, read } = localSite();
  const socket = await phpSocket();
  const { restore } = await route(socket);
  // Adds a line to the routed text. Afterwards both files are compared, so the template without an
  // edit may not be put back alone either.
  writeFileSync(files.php, `${read()[1]}; my own\n`);
  const edited = read();
  await expect(restore()).rejects.toThrow('Local configuration was edited.');
  await expect(route(socket)).rejects.toThrow('Local configuration contains edits.');
  expect(read()).toEqual(edited);
});

test('only one change is made at a time', async () => {
  const { route } = localSite();
  const socket = await phpSocket();
  const first = route(socket);
  // The first route is deliberately not awaited yet, so the second meets it halfway.
  await expect(route(socket)).rejects.toThrow('This Local route is already changing.');
  await first;
});

// Each case is a function, so its website is made only when its own test runs. The dollar matters
// because nginx reads `$uri` as a variable.
test.each([
  ['two roots', () => localSite('running', `${NGINX}root "{{root}}";`), 'needs inspection'],
  ['no PHP', () => localSite('running', 'root "{{root}}";'), 'needs inspection'],
  ['a busy website', () => localSite('starting'), 'Let Local finish its current operation'],
  ['a name with a dollar', () => localSite('running', NGINX, '$uri'), 'could not be verified'],
  [
    'a linked copy',
    () => {
      const site = localSite();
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
      // A link can be made even where its target does not exist, so this works on a computer
      // without that file.
      const site = localSite();
      rmSync(site.files.php);
      symlinkSync('/etc/hostname', site.files.php);
      return site;
    },
    'Local configuration is linked or replaced.',
  ],
])('refuses %s before anything stops', async (_case, make, refusal) => {
  const { local, route } = make();
  await expect(route(await phpSocket())).rejects.toThrow(refusal);
  // An empty list means that neither a stop nor a start was asked for.
  expect(local.states).toEqual([]);
});

test('refuses a socket that is none of ours', async () => {
  const { home, route } = localSite();
  const socket = join(home, 'php.sock');
  const server = createServer().listen(socket);
  await once(server, 'listening');
  await expect(route(socket)).rejects.toThrow('could not be verified');
  server.close();
});
