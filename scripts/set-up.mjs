// What both commands need before they can do anything. Only Node's own modules: nothing is installed yet.
import { execFileSync, spawnSync } from 'node:child_process';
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
  const installed = join(root, 'node_modules/.package-lock.json');
  const wanted = join(root, 'package-lock.json');
  if (existsSync(installed) && statSync(installed).mtimeMs >= statSync(wanted).mtimeMs) return;
  console.log('Installing packages…');
  execFileSync('npm', ['ci', '--loglevel=error'], {
    cwd: root,
    stdio: ['ignore', 'ignore', 'inherit'],
    shell: process.platform === 'win32',
  });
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
export const chromium = () => findChromium() ?? installed('Chromium', 'chromium', findChromium);

/** Fetches OpenSSH's server in the same way: the example websites and their tests need it. */
export const installSshServer = () =>
  executable(SSH_SERVER) || installed('OpenSSH’s server', 'openssh-server', () => SSH_SERVER);

/** Fetches a virtual display in the same way: a window is measured as it is shown. */
export const installDisplay = () =>
  process.env.DISPLAY ||
  process.env.WAYLAND_DISPLAY ||
  executable(VIRTUAL_DISPLAY) ||
  installed('a virtual display', 'xvfb', () => VIRTUAL_DISPLAY);

const KEYRING = '/usr/bin/gnome-keyring-daemon';
/** Fetches a keyring in the same way: where there is none, messages to support are not kept. */
export const installKeyring = () =>
  executable(KEYRING) ||
  installed('a keyring', ['gnome-keyring', 'libsecret-tools', 'dbus-daemon'], () => KEYRING);

const SIGNER = '/usr/bin/osslsigncode';
/** Fetches what signs programs for Windows in the same way: updates there are tested with it. */
export const installSigner = () =>
  executable(SIGNER) || installed('a signer of programs for Windows', 'osslsigncode', () => SIGNER);

/** The folder of PostgreSQL's programs, fetched in the same way: the cloud's tests run on a server too. */
export const installPostgres = () =>
  postgresPrograms() ?? installed('PostgreSQL', 'postgresql', postgresPrograms);

export function postgresPrograms() {
  const debian = '/usr/lib/postgresql';
  return [
    ...namesIn(debian).map((version) => join(debian, version, 'bin')),
    ...(process.env.PATH ?? '').split(delimiter),
  ].find((folder) => ['initdb', 'postgres'].every((name) => executable(join(folder, name))));
}

const WORDPRESS = join(root, 'node_modules/.cache/wordpress');
const WORDPRESS_PROGRAMS = [
  '/usr/bin/php',
  '/usr/sbin/mariadbd',
  '/usr/bin/mariadb',
  '/usr/bin/rsync',
  '/usr/sbin/nginx',
];
/** Without their recommendations, which bring a second web server. */
const WORDPRESS_PACKAGES = [
  'mariadb-server-core',
  'mariadb-client-core',
  'php-cli',
  'php-mysql',
  'rsync',
  'nginx-light',
  'php-fpm',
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
export const installWordPress = () =>
  wordpress() ??
  installed('PHP, a database and WordPress', WORDPRESS_PACKAGES, () => {
    if (!hasWordPressPrograms()) return undefined;
    unpackWordPress();
    return wordpress();
  });

/** Its Debian package would bring a web server along, so it is unpacked and not installed. */
function unpackWordPress() {
  const work = mkdtempSync(join(tmpdir(), 'wordpress-'));
  try {
    // The others hold files that WordPress's own folder only leads to.
    const names = ['wordpress', 'php-getid3', 'libjs-cropper', 'libjs-underscore'];
    spawnSync('apt-get', ['download', '-qq', ...names], { cwd: work, stdio: 'ignore' });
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

function installed(name, systemPackages, find) {
  if (process.getuid?.() !== 0 || !existsSync('/usr/bin/apt-get')) return undefined;
  console.log(`Installing ${name}…`);
  const environment = { ...process.env, DEBIAN_FRONTEND: 'noninteractive' };
  const options = { stdio: ['ignore', 'ignore', 'inherit'], env: environment };
  spawnSync('apt-get', ['update', '-qq'], options);
  const packages = [systemPackages].flat();
  const recommended = packages.length > 1 ? ['--no-install-recommends'] : [];
  // Another copy of the project may be installing at this moment.
  const waiting = ['-o', 'DPkg::Lock::Timeout=300'];
  const install = ['install', '-qq', '-y', ...waiting, ...recommended, ...packages];
  const mayStart = keepServicesStill();
  try {
    spawnSync('apt-get', install, options);
  } finally {
    mayStart();
  }
  const services = packages.flatMap((name) => SERVICES[name]?.() ?? []);
  // Nor when the computer starts the next time.
  if (services.length) spawnSync('systemctl', ['disable', ...services], { stdio: 'ignore' });
  return find();
}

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
