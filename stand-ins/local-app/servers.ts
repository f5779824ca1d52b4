/*
 * Brings up the three servers of one website and hands back a single function that ends them. The
 * settings are written first, then the database, PHP and nginx start one after another. PHP and
 * nginx each count as started once their socket file exists. Every started server leaves its
 * ending in a shared list, which serves both a normal close and a start that fails halfway.
 */
import type { ChildProcess } from 'node:child_process';
import { chmodSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { ended, spawnBound } from '../bound-process.ts';
import { startDatabase } from '../database.ts';
import { DATABASE_ADMINISTRATOR, type SitePlaces, TEMPLATES } from './interface.ts';

/** Ends all processes of a server with its first, also when that is killed. */
const TOGETHER = [
  ...['/usr/bin/unshare', '--user', '--map-user=nobody', '--map-group=nogroup'],
  ...['--pid', '--fork', '--kill-child=KILL', '--'],
];
/**
 * Milliseconds that PHP and nginx each get until their socket must exist.
 */
const START_TIME = 20_000;

export interface ServedSite {
  places: SitePlaces;
  domain: string;
  databasePassword: string;
  phpFpm: string;
}

/** Runs the database, PHP and web server of one website, with settings that are made anew each time. */
export async function startServers(site: ServedSite) {
  const { places, databasePassword } = site;
  const { sockets, conf, logs } = places;
  // Has to come first: it also makes the folders in which the sockets are created.
  writeSettings(site);
  const closing: (() => Promise<unknown>)[] = [];
  // Ends nginx, then PHP, then the database, each awaited before the next. Because splice empties
  // the list, a second call finds nothing to end.
  const close = async () => {
    for (const end of closing.splice(0).reverse()) await end();
  };
  const serve = async (name: string, socket: string, command: readonly string[]) => {
    // A killed server can leave its socket file behind, and listening would take that for a server
    // that is ready.
    rmSync(socket, { force: true });
    const server = spawnBound([...TOGETHER, ...command], {
      stdio: 'ignore',
      env: { PATH: '/usr/sbin:/usr/bin:/bin' },
    });
    // Noted before the wait, so that a server which never listens is ended by the catch below.
    closing.push(() => {
      server.kill('SIGKILL');
      return ended(server);
    });
    await listening(name, socket, server);
  };
  try {
    const database = await startDatabase({
      folder: places.database,
      socket: sockets.database,
      password: databasePassword,
      hasLog: true,
    });
    closing.push(() => database.close());
    const php = join(conf, 'php');
    const settings = ['-c', php, '-y', join(php, 'php-fpm.conf')];
    await serve('PHP', sockets.php, [site.phpFpm, '-F', ...settings]);
    const nginx = join(conf, 'nginx');
    const errors = join(logs, 'nginx.log');
    await serve('nginx', sockets.web, [
      '/usr/sbin/nginx',
      ...['-p', nginx, '-c', join(nginx, 'nginx.conf'), '-e', errors],
    ]);
    return { close };
  } catch (error) {
    // Ends whatever had started before the failure, so that a failed start leaves no servers to
    // the caller.
    await close();
    throw error;
  }
}

/**
 * Looks for the socket every 50 ms. Gives up as soon as the process has ended, by itself or by a
 * signal, or when the time is over.
 */
async function listening(name: string, socket: string, server: ChildProcess) {
  const latest = Date.now() + START_TIME;
  while (!existsSync(socket)) {
    if (server.exitCode !== null || server.signalCode !== null || Date.now() > latest)
      throw new Error(`${name} did not start. The website’s log may tell why.`);
    await pause(50);
  }
}

function writeSettings({ places, domain, databasePassword }: ServedSite) {
  const { conf, logs, sockets, run, templates, webRoot } = places;
  const write = (file: string, text: string) => {
    mkdirSync(dirname(file), { recursive: true, mode: 0o700 });
    writeFileSync(file, text, { mode: 0o600 });
    // The mode given to writeFileSync counts only for a new file; this also narrows one that
    // exists, such as my.cnf with its password.
    chmodSync(file, 0o600);
  };
  for (const socket of Object.values(sockets))
    mkdirSync(dirname(socket), { recursive: true, mode: 0o700 });
  mkdirSync(logs, { recursive: true });
  write(
    join(conf, 'mysql/my.cnf'),
    `[client]\nuser=${DATABASE_ADMINISTRATOR}\npassword=${databasePassword}\nsocket="${sockets.database}"\n`,
  );
  write(
    join(conf, 'php/php.ini'),
    `memory_limit = 256M\nupload_max_filesize = 300M\npost_max_size = 1000M\nmysqli.default_socket = "${sockets.database}"\npdo_mysql.default_socket = "${sockets.database}"\n`,
  );
  write(
    join(conf, 'php/php-fpm.conf'),
    `[global]\ndaemonize = no\nerror_log = "${logs}/php-fpm.log"\ninclude = "${conf}/php/php-fpm.d/*.conf"\n`,
  );
  write(
    join(conf, 'php/php-fpm.d/www.conf'),
    filled(join(templates.php, TEMPLATES.php.name), { socket: sockets.php, logs }),
  );
  // The temp paths become lines such as proxy_temp_path "<run>/nginx/proxy", which keeps these
  // files within the website's run folder. The upstream must be called php, since the template
  // passes requests on to that name.
  write(
    join(conf, 'nginx/nginx.conf'),
    `daemon off;
# One process: no other could be left behind.
master_process off;
pid "${run}/nginx/nginx.pid";
events { worker_connections 512; }
http {
    include /etc/nginx/mime.types;
    default_type application/octet-stream;
    access_log off;
${['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map((name) => `    ${name}_temp_path "${run}/nginx/${name}";\n`).join('')}    upstream php { server "unix:${sockets.php}"; }
    include "${conf}/nginx/site.conf";
}
`,
  );
  // The template includes this file by a relative name, which nginx seeks beside nginx.conf.
  write(join(conf, 'nginx/fastcgi.conf'), readFileSync('/etc/nginx/fastcgi.conf', 'utf8'));
  write(
    join(conf, 'nginx/site.conf'),
    filled(join(templates.nginx, TEMPLATES.nginx.name), {
      socket: sockets.web,
      domain,
      root: webRoot,
    }),
  );
}

/** A template with its values, as the person or another program has left it. */
const filled = (template: string, values: Readonly<Record<string, string>>) =>
  readFileSync(template, 'utf8').replace(/\{\{(\w+)\}\}/g, (_, name) => {
    // With a function as replacer, a $ in a value is inserted as it stands. An unknown name fails
    // the start; {{ socket }} with spaces doesn't match and stays in the text.
    const value = values[name];
    if (value === undefined) throw new Error(`A template asks for {{${name}}}, which is unknown.`);
    return value;
  });
