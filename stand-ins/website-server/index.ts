import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  EXAMPLE_HOSTINGS,
  EXAMPLE_WEBSITES,
  exampleSitePath,
  PASSWORD_HOST,
  REAL_WEBSITE,
} from '../../shared/example-websites.ts';
import { certificates } from './certificates.ts';
import { startDatabase } from './database.ts';
import type { Names } from './names.ts';
import { startPasswordHost } from './password-host.ts';
import { type Php, startPhp } from './php-server.ts';
import { hasSshServer, type SshAccess, startSshServer } from './ssh-server.ts';
import { startWebServer } from './web-server.ts';
import { isUntouched, placeWebsites } from './websites.ts';
import {
  connectWebsite,
  PHP,
  replaceFolder,
  restoreFolder,
  type WordPressFiles,
  websiteTemplate,
} from './wordpress.ts';

export { leadNames, type Names } from './names.ts';
export { PASSWORD_ACCOUNT } from './password-host.ts';
export { installedWordPress } from './wordpress.ts';
export { hasSshServer, type SshAccess };

interface ExampleOptions {
  /** Everything that the servers keep. */
  folder: string;
  /** The program that stands in for WP-CLI on the small websites. */
  wp: string;
  /** This folder in the project. */
  sources: string;
}

export type ExampleServers = Awaited<ReturnType<typeof startExampleServers>>;

/**
 * Runs the servers of the example websites on this computer, each as another account's: two that take keys, one
 * that takes a password, and the web. A website that the person has changed or removed stays as it is.
 */
export async function startExampleServers({ folder, wp, sources }: ExampleOptions) {
  const scripts = join(sources, 'php');
  const programs = join(folder, 'bin');
  const homeOf = (hostname: string) =>
    join(folder, hostname === EXAMPLE_HOSTINGS[0].hostname ? 'home' : `home-${hostname}`);
  const hosts = EXAMPLE_WEBSITES.map(({ host }) => host);
  const folderOf = (host: string) => {
    const site = EXAMPLE_WEBSITES.find((known) => known.host === host);
    const hosting = EXAMPLE_HOSTINGS.find(({ name }) => name === site?.hosting);
    return hosting && exampleSitePath(homeOf(hosting.hostname), host);
  };
  const marks = join(folder, 'placed');
  placeWebsites(folderOf, marks);

  const php = new Map<string, Php>();
  const authority = certificates(join(folder, 'certificates'), hosts);
  const web = await startWebServer({
    ...authority,
    folderOf,
    phpOf: (host) => php.get(host),
  });
  const environment = {
    EXAMPLE_WEBSITES: hosts.join(' '),
    EXAMPLE_WEB_PORT: String(web.port),
    EXAMPLE_UPDATES: join(sources, 'updates'),
  };
  placePrograms(programs, { wp, scripts });

  const names: Names = {};
  for (const host of hosts) {
    names[`${host}:80`] = `127.0.0.1:${web.port}`;
    names[`${host}:443`] = `127.0.0.1:${web.securePort}`;
  }
  const servers: Record<string, SshAccess> = {};
  const closing: (() => unknown)[] = [() => web.close()];
  for (const { hostname } of EXAMPLE_HOSTINGS) {
    const home = homeOf(hostname);
    const { port, close, ...access } = await startSshServer({
      folder: join(folder, 'servers', hostname),
      home,
      programs,
      environment,
    });
    closing.push(close);
    servers[hostname] = access;
    names[`${hostname}:22`] = `127.0.0.1:${port}`;
    writeCurlSettings(home, authority.authority, names, hosts);
  }
  const passwordHost = await startPasswordHost({
    folder: join(folder, 'servers', PASSWORD_HOST),
    home: homeOf(PASSWORD_HOST),
  });
  closing.push(passwordHost.close);
  names[`${PASSWORD_HOST}:22`] = `127.0.0.1:${passwordHost.port}`;

  return {
    servers,
    names,
    /** The certificate by which the websites' own ones are known. */
    authority: authority.authority,
    /** Where a browser on this computer finds a website. */
    addressOf: (host: string) => `http://${host}.localhost:${web.port}`,

    /**
     * Makes the real website out of the small one that stands for it, the first time, and starts it. Answers false
     * when the person has worked on the small one: that stays theirs. Its database runs also when the website has
     * moved.
     */
    async startRealWebsite(files: Omit<WordPressFiles, 'sources'>): Promise<boolean> {
      const website = folderOf(REAL_WEBSITE);
      if (!website) return false;
      const databaseFolder = join(folder, 'database');
      const mark = join(marks, 'database');
      const isThere = () => existsSync(join(website, 'wp-load.php'));
      if (!existsSync(mark)) {
        for (const placed of [website, databaseFolder]) restoreFolder(placed);
        if (!isThere()) {
          if (!isUntouched(website)) return false;
          const template = await websiteTemplate({ ...files, sources });
          replaceFolder(join(template, 'database'), databaseFolder);
          replaceFolder(join(template, 'website'), website);
        }
        writeFileSync(mark, '');
      }
      const database = await startDatabase({ folder: databaseFolder, place: socketPlace(folder) });
      closing.push(() => database.close());
      await makeRoom(database, homeOf('gb12.hosting.example'));
      if (!isThere()) return false;
      connectWebsite(website, database.socket);
      const workers = await startPhp({ php: PHP, website, scripts, environment });
      closing.push(() => workers.close());
      php.set(REAL_WEBSITE, workers);
      return true;
    },

    async close() {
      for (const close of closing.reverse()) await close();
    },
  };
}

/** The programs that the accounts find besides the system's own. */
function placePrograms(programs: string, { wp, scripts }: { wp: string; scripts: string }) {
  mkdirSync(programs, { recursive: true });
  writeFileSync(
    join(programs, 'wp'),
    `#!/bin/sh\nEXAMPLE_SCRIPTS='${scripts}' exec "${process.execPath}" "${wp}" "$@"\n`,
    { mode: 0o755 },
  );
}

const CURL_MARK =
  '# Written anew at each start: it leads the example websites’ names to this computer.';

/** A file that the person has made their own is left alone. */
function writeCurlSettings(home: string, authority: string, names: Names, hosts: string[]) {
  const file = join(home, '.curlrc');
  if (existsSync(file) && !readFileSync(file, 'utf8').startsWith(CURL_MARK)) return;
  const ways = hosts.flatMap((host) =>
    [80, 443].map((port) => `connect-to = "${host}:${port}:${names[`${host}:${port}`]}"`),
  );
  writeFileSync(file, `${[CURL_MARK, `cacert = "${authority}"`, ...ways].join('\n')}\n`);
}

/** A socket's path has to be short, and the project may lie deep. */
function socketPlace(folder: string): string {
  const file = join(folder, 'socket-name');
  if (!existsSync(file)) writeFileSync(file, randomBytes(6).toString('hex'));
  return join(tmpdir(), `trellane-${readFileSync(file, 'utf8')}`);
}

const MOVING_IN = 'moving_in';

/** The other account has room for a website that moves in, with an empty database. */
async function makeRoom(database: Awaited<ReturnType<typeof startDatabase>>, home: string) {
  const note = join(home, 'database.txt');
  if (existsSync(note)) return;
  const password = randomBytes(12).toString('hex');
  await database.query(
    `CREATE DATABASE IF NOT EXISTS ${MOVING_IN} CHARACTER SET utf8mb4; CREATE OR REPLACE USER ${MOVING_IN}@localhost IDENTIFIED BY '${password}'; GRANT ALL ON ${MOVING_IN}.* TO ${MOVING_IN}@localhost`,
  );
  mkdirSync(exampleSitePath(home, 'new-website'), { recursive: true });
  writeFileSync(
    note,
    `An empty database for a new website\n\nName: ${MOVING_IN}\nUser: ${MOVING_IN}\nPassword: ${password}\nHost: localhost:${database.socket}\n`,
    { mode: 0o600 },
  );
}
