import { execFileSync, spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { spawnBound } from '../bound-process.ts';
import { freePort } from '../free-port.ts';

/** How the cloud service signs in to an example server. */
export interface SshAccess {
  username: string;
  fingerprint: string;
  privateKey: string;
  /** The websites lie in it, each in a folder by its host name. */
  home: string;
}

const SSH_SERVER = '/usr/sbin/sshd';
const JOINER = '/usr/bin/nsenter';
export const hasSshServer = existsSync(SSH_SERVER);

/**
 * Runs OpenSSH's own server, on this computer only. It lets in the account that started it, with a key made
 * for this, and nobody else; what makes it another account's server is its home folder.
 */
export async function startSshServer(options: {
  folder: string;
  home: string;
  /** Where its programs lie, before the system's own. */
  programs: string;
  environment?: Record<string, string>;
}): Promise<SshAccess & { port: number; close(): void }> {
  if (!hasSshServer) throw new Error('OpenSSH’s server is not installed.');
  const { folder, home, programs } = options;
  const port = await freePort();
  mkdirSync(folder, { recursive: true });
  mkdirSync(home, { recursive: true });
  const { username, uid } = userInfo();
  const account = uid === 0 ? plainAccount(folder, home) : undefined;
  const hostKey = keyPair(join(folder, 'host-key'));
  const clientKey = keyPair(join(folder, 'client-key'));
  writeFileSync(join(folder, 'authorized-keys'), clientKey.public);
  const path = `${programs}:/usr/local/bin:/usr/bin:/bin`;
  // The system's own profile sets another path for a shell that somebody opens.
  for (const profile of ['.profile', '.zprofile'])
    if (!existsSync(join(home, profile)))
      writeFileSync(join(home, profile), 'export PATH="$EXAMPLE_PATH"\n');
  const environment = {
    ...options.environment,
    PATH: path,
    EXAMPLE_PATH: path,
    HOME: home,
  };
  writeFileSync(
    join(folder, 'sshd_config'),
    configuration(folder, {
      port,
      usernames: [username, ...(account ? [account.username] : [])],
      environment,
      as: account?.join ?? '',
    }),
  );
  // The server wants this folder when the administrator starts it; the system makes it only for its own one.
  if (uid === 0) mkdirSync('/run/sshd', { recursive: true, mode: 0o755 });

  const command = [SSH_SERVER, '-D', '-e', '-f', join(folder, 'sshd_config')];
  const server = spawnBound([...(account?.within ?? []), ...command], {
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  let report = '';
  server.stderr?.setEncoding('utf8').on('data', (text: string) => {
    report = (report + text).slice(-2000);
  });
  while (!(await answers(port))) {
    if (server.exitCode !== null) throw new Error(report.trim() || 'The server ended at once.');
    await pause(50);
  }
  return {
    port,
    username: account?.username ?? username,
    fingerprint: fingerprintOf(hostKey.public),
    privateKey: clientKey.private,
    home,
    close() {
      server.kill();
      account?.close();
    },
  };
}

/**
 * Whoever works on an example server is not this computer's administrator, even if the one who started it is: what an
 * agent sets up there as root would be set up here. The account has a name of its own, the system's settings can't be
 * written, and all sessions share one room, so that they can end each other's commands.
 */
function plainAccount(folder: string, home: string) {
  const own = ['unshare', '--user', '--map-user=65534', '--map-group=65534'];
  const username = 'studio';
  const others = readFileSync('/etc/passwd', 'utf8').replace(/^(?:studio:|nobody:).*\n/gm, '');
  const shell = existsSync('/bin/bash') ? '/bin/bash' : '/bin/sh';
  // The server lets the first one in; the second is the name that the account has for itself.
  const accounts = [0, 65534].map((id) => `${username}:*:${id}:${id}::${home}:${shell}\n`);
  mkdirSync(join(folder, 'etc'), { recursive: true });
  writeFileSync(join(folder, 'etc/passwd'), others + accounts.join(''));
  // A mount on the system's own file would end with that, as whenever a program with an account of its own is installed.
  const settings =
    '(cd "$0" && exec mount -t overlay overlay -o lowerdir=etc:/etc /etc) && exec "$@"';
  const within = ['unshare', '--mount', 'sh', '-c', settings, folder];
  // Some containers allow neither.
  const isAllowed = (command: string[]) => spawnSync('env', [...command, 'true']).status === 0;
  if (!existsSync(JOINER) || !isAllowed(own) || !isAllowed(within)) return undefined;
  const room = spawnBound([...own, 'sleep', 'infinity'], { stdio: 'ignore' });
  return {
    username,
    within,
    join: `${JOINER} --user=/proc/${room.pid}/ns/user --preserve-credentials -- `,
    close: () => void room.kill(),
  };
}

const TRANSFER_PROGRAMS = ['/usr/lib/openssh/sftp-server', '/usr/libexec/sftp-server'];

/** The server would begin in the home folder that the system knows, which is the person's own. */
const login = (as: string) =>
  `cd; if [ -n "$SSH_ORIGINAL_COMMAND" ]; then exec ${as}"$SHELL" -c "$SSH_ORIGINAL_COMMAND"; else exec ${as}"$SHELL" -l; fi`;

const configuration = (
  folder: string,
  {
    port,
    usernames,
    environment,
    as,
  }: { port: number; usernames: string[]; environment: { HOME: string }; as: string },
) => `
ListenAddress 127.0.0.1
Port ${port}
HostKey "${folder}/host-key"
AuthorizedKeysFile "${folder}/authorized-keys" "${environment.HOME}/.ssh/authorized_keys"
AllowUsers ${usernames.join(' ')}
PermitRootLogin prohibit-password
PasswordAuthentication no
KbdInteractiveAuthentication no
# The temporary folder of a test may be open to others; the keys in it are not.
StrictModes no
# What OpenSSH prefers takes longer than most commands.
KexAlgorithms curve25519-sha256
UsePAM no
PidFile none
PrintMotd no
PrintLastLog no
SetEnv ${Object.entries(environment)
  .map(([name, value]) => `"${name}=${value}"`)
  .join(' ')}
Subsystem sftp ${TRANSFER_PROGRAMS.find(existsSync) ?? 'internal-sftp'}
ForceCommand ${login(as)}
`;

export function keyPair(file: string) {
  if (!existsSync(`${file}.pub`)) {
    // One that was ended halfway has left its first file.
    rmSync(file, { force: true });
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-C', 'example', '-f', file]);
  }
  return { private: readFileSync(file, 'utf8'), public: readFileSync(`${file}.pub`, 'utf8') };
}

export function fingerprintOf(publicKey: string): string {
  const key = Buffer.from(publicKey.split(' ')[1] ?? '', 'base64');
  return `SHA256:${createHash('sha256').update(key).digest('base64').replace(/=+$/, '')}`;
}

/** Whether a server listens there. */
export const answers = (port: number) =>
  new Promise<boolean>((resolve) => {
    const socket = connect(port, '127.0.0.1', () => socket.destroy());
    socket.on('error', () => resolve(false)).on('close', () => resolve(true));
  });
