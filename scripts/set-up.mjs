// What both commands need before they can do anything. Only Node's own modules: nothing is installed yet.
import { execFileSync, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import {
  accessSync,
  constants,
  cpSync,
  existsSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));
/** The user folder of the browser that stands for the person's own Chrome. */
export const browserFolder = join(root, '.trellane/browser');

const CHROMIUM_NAMES = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome'];
const HEADLESS_SHELL = '/usr/lib/chromium/chromium-headless-shell';
const SSH_SERVER = '/usr/sbin/sshd';
const VIRTUAL_DISPLAY = '/usr/bin/Xvfb';
const MACOS_BROWSERS = [
  '/Applications/Google Chrome.app/Contents/MacOS/Google Chrome',
  '/Applications/Chromium.app/Contents/MacOS/Chromium',
];

/** Calls this when somebody ends the command, also through npm. */
export function whenEnded(stop) {
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, stop);
  if (!process.env.npm_lifecycle_event) return;
  // npm that is ended by a signal passes it on only to the shell between us.
  const { ppid } = process;
  setInterval(() => process.ppid === ppid || stop(), 500).unref();
}

/** Installs the packages of the lock file, unless they are there already. */
export function installPackages() {
  if (!hasPackages()) execFileSync(...packageInstaller());
}

/** All that tests and benchmarks need. The system's packages are fetched while npm fetches ours. */
export async function installForTests() {
  const packages = hasPackages() ? undefined : once(spawn(...packageInstaller()), 'exit');
  // Not every system has the second one, which is not asked for again and again.
  const browsers = findChromium() ? [] : ['chromium', 'headlessShell'];
  install(...browsers, 'sshServer', 'keyring', 'signer', 'shellCheck', 'postgres', 'wordpress');
  const [code] = (await packages) ?? [0];
  // A signal that ended it leaves no code.
  if (code !== 0) process.exit(code ?? 1);
  // Among the packages, which npm has placed anew.
  installWordPress();
}

function hasPackages() {
  const installed = join(root, 'node_modules/.package-lock.json');
  const wanted = join(root, 'package-lock.json');
  return existsSync(installed) && statSync(installed).mtimeMs >= statSync(wanted).mtimeMs;
}

function packageInstaller() {
  console.log('Installing packages…');
  const options = {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  };
  return ['npm', ['ci', '--loglevel=error'], options];
}

/** The desktop shell's own program, where it has been fetched. */
export function electronProgram() {
  const folder = join(root, 'node_modules/electron');
  const pathFile = join(folder, 'path.txt');
  if (!existsSync(pathFile)) return undefined;
  const program = join(folder, 'dist', readFileSync(pathFile, 'utf8'));
  return existsSync(program) ? program : undefined;
}

/** An installed Chromium; fetched from the system's packages where this account may do that. */
export function chromium() {
  install('chromium');
  return findChromium();
}

/** Chromium's engine in a program that has no window. */
export const headlessShell = () => (executable(HEADLESS_SHELL) ? HEADLESS_SHELL : undefined);

/** Fetches OpenSSH's server in the same way: the example websites need it. */
export const installSshServer = () => install('sshServer');

/** Fetches a virtual display in the same way: a window is measured as it is shown. */
export const installDisplay = () =>
  process.env.DISPLAY || process.env.WAYLAND_DISPLAY || install('display');

/** The folder of PostgreSQL's programs. */
export function postgresPrograms() {
  const debian = '/usr/lib/postgresql';
  return [
    ...namesIn(debian).map((version) => join(debian, version, 'bin')),
    ...(process.env.PATH ?? '').split(delimiter),
  ].find((folder) => ['initdb', 'postgres'].every((name) => executable(join(folder, name))));
}

/** The program that reads what runs on servers. */
export const shellCheck = () =>
  (process.env.PATH ?? '')
    .split(delimiter)
    .map((folder) => join(folder, 'shellcheck'))
    .find(executable);

const WORDPRESS = join(root, 'node_modules/.cache/wordpress');
const WORDPRESS_PROGRAMS = [
  '/usr/bin/php',
  '/usr/sbin/mariadbd',
  '/usr/bin/mariadb',
  '/usr/bin/rsync',
  '/usr/sbin/nginx',
];

/** WordPress’s own files, once they are here together with what runs them. */
export const wordpress = () =>
  hasWordPressPrograms() && existsSync(join(WORDPRESS, 'wp-load.php')) ? WORDPRESS : undefined;

const hasWordPressPrograms = () => WORDPRESS_PROGRAMS.every(executable) && phpFpm();

/** PHP's program for web servers, which has its version in its name. */
export const phpFpm = () =>
  namesIn('/usr/sbin')
    .filter((name) => /^php-fpm[\d.]+$/.test(name))
    .map((name) => join('/usr/sbin', name))
    .at(-1);

/** Fetches a real WordPress in the same way: one of the example websites is made of it. */
export function installWordPress() {
  install('wordpress');
  if (hasWordPressPrograms() && !wordpress()) unpackWordPress();
  return wordpress();
}

/** Its Debian package would bring a web server along, so it is unpacked and not installed. */
function unpackWordPress() {
  const work = mkdtempSync(join(tmpdir(), 'wordpress-'));
  try {
    // The others hold files that WordPress's own folder only leads to.
    const names = ['wordpress', 'php-getid3', 'libjs-cropper', 'libjs-underscore'];
    const download = () =>
      spawnSync('apt-get', ['download', '-qq', ...names], { cwd: work, stdio: 'ignore' });
    // An old list leads to versions that are gone.
    if (download().status !== 0) {
      updateLists({ stdio: 'ignore' });
      download();
    }
    for (const file of readdirSync(work).filter((name) => name.endsWith('.deb')))
      spawnSync('dpkg-deb', ['-x', file, 'files'], { cwd: work, stdio: 'ignore' });
    const unpacked = join(work, 'files/usr/share/wordpress');
    if (!existsSync(unpacked)) return;
    // Debian's own settings, which look for the websites elsewhere.
    for (const name of ['wp-config.php', '.htaccess'])
      rmSync(join(unpacked, name), { force: true });
    const beside = `${WORDPRESS}-${process.pid}`;
    cpSync(unpacked, beside, { recursive: true, dereference: true });
    rmSync(WORDPRESS, { recursive: true, force: true });
    renameSync(beside, WORDPRESS);
  } finally {
    rmSync(work, { recursive: true, force: true });
  }
}

/** What Debian's packages would run by themselves, open to the network. Only their programs are wanted. */
const SERVICES = {
  'openssh-server': () => ['ssh.service', 'ssh.socket'],
  postgresql: () => ['postgresql.service'],
  'nginx-light': () => ['nginx.service'],
  'php-fpm': () =>
    namesIn('/lib/systemd/system').filter((name) => /^php[\d.]+-fpm\.service$/.test(name)),
};

const namesIn = (folder) => (existsSync(folder) ? readdirSync(folder) : []);

/** What each is called, the system's packages that bring it, and whether it is there. */
const PROGRAMS = {
  chromium: ['Chromium', ['chromium'], findChromium],
  headlessShell: [
    'Chromium for windows that nobody sees',
    ['chromium-headless-shell'],
    () => headlessShell(),
  ],
  sshServer: ['OpenSSH’s server', ['openssh-server'], () => executable(SSH_SERVER)],
  display: ['a virtual display', ['xvfb'], () => executable(VIRTUAL_DISPLAY)],
  // Where there is none, messages to support are not kept.
  keyring: [
    'a keyring',
    ['gnome-keyring', 'libsecret-tools', 'dbus-daemon'],
    () => executable('/usr/bin/gnome-keyring-daemon'),
  ],
  // Updates on Windows are tested with it.
  signer: [
    'a signer of programs for Windows',
    ['osslsigncode'],
    () => executable('/usr/bin/osslsigncode'),
  ],
  shellCheck: ['ShellCheck', ['shellcheck'], shellCheck],
  postgres: ['PostgreSQL', ['postgresql'], postgresPrograms],
  wordpress: [
    'PHP and a database',
    [
      'mariadb-server-core',
      'mariadb-client-core',
      'php-cli',
      'php-mysql',
      'rsync',
      'nginx-light',
      'php-fpm',
    ],
    hasWordPressPrograms,
  ],
};

/** Fetches these from the system's packages where they are missing and this account may do that. */
function install(...names) {
  const missing = names.map((name) => PROGRAMS[name]).filter(([, , isThere]) => !isThere());
  if (!missing.length || process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return;
  console.log(`Installing ${missing.map(([name]) => name).join(', ')}…`);
  const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const options = { stdio: ['ignore', 'ignore', 'inherit'], env: environment };
  updateLists(options);
  const packages = missing.flatMap(([, packages]) => packages);
  // Another copy of the project may be installing at this moment. Recommendations would bring a second web server.
  const switches = ['-qq', '-y', '-o', 'DPkg::Lock::Timeout=300', '--no-install-recommends'];
  const fetched = (packages) =>
    spawnSync('apt-get', ['install', ...switches, ...packages], options).status === 0;
  const mayStart = keepServicesStill();
  try {
    // One that this system doesn't have keeps none of the others away.
    if (!fetched(packages)) for (const [, packages] of missing) fetched(packages);
  } finally {
    mayStart();
  }
  const services = packages.flatMap((name) => SERVICES[name]?.() ?? []);
  // Nor when the computer starts the next time.
  if (services.length) spawnSync('systemctl', ['disable', ...services], { stdio: 'ignore' });
}

/** Unlike its other commands, `apt-get update` fails at once while another copy of the project runs it. */
const updateLists = (options) =>
  spawnSync('flock', ['/var/lib/apt/lists', 'apt-get', 'update', '-qq'], options);

/** Forbids packages to start services, until the answer is called. */
function keepServicesStill() {
  const policy = '/usr/sbin/policy-rc.d';
  // The computer's owner may have a policy of their own.
  if (existsSync(policy)) return () => {};
  writeFileSync(policy, '#!/bin/sh\nexit 101\n', { mode: 0o755 });
  return () => rmSync(policy, { force: true });
}

function findChromium() {
  const folders = (process.env.PATH ?? '').split(delimiter);
  return [
    process.env.TRELLANE_CHROMIUM,
    ...folders.flatMap((folder) => CHROMIUM_NAMES.map((name) => join(folder, name))),
    ...MACOS_BROWSERS,
  ].find((file) => file && executable(file));
}

/** Whether there is such a program, and this account may run it. */
export function executable(file) {
  try {
    accessSync(file, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}
