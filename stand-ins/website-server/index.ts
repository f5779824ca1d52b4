import { execFileSync, spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { connect } from 'node:net';
import { userInfo } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { freePort } from '../free-port.ts';
import { placeWebsites } from './websites.ts';

/** How the cloud service reaches the example server. */
export interface WebsiteServer {
  hostname: string;
  port: number;
  username: string;
  fingerprint: string;
  privateKey: string;
  /** The websites lie in it, each in a folder by its host name. */
  home: string;
}

const SSH_SERVER = '/usr/sbin/sshd';
export const hasSshServer = existsSync(SSH_SERVER);

/**
 * Runs OpenSSH's own server for the example websites, on this computer only. It lets in the account that
 * started it, with a key made for this, and nobody else.
 */
export async function startWebsiteServer(options: {
  folder: string;
  /** The program that stands in for WP-CLI. */
  wp: string;
}): Promise<WebsiteServer & { close(): void }> {
  if (!hasSshServer) throw new Error('OpenSSH’s server is not installed.');
  const { folder } = options;
  const port = await freePort();
  const home = join(folder, 'home');
  const { username, uid } = userInfo();
  mkdirSync(join(folder, 'bin'), { recursive: true });
  mkdirSync(home, { recursive: true });
  placeWebsites(home);
  const hostKey = keyPair(join(folder, 'host-key'));
  const clientKey = keyPair(join(folder, 'client-key'));
  writeFileSync(join(folder, 'authorized-keys'), clientKey.public);
  writeFileSync(
    join(folder, 'bin/wp'),
    `#!/bin/sh\nexec "${process.execPath}" "${options.wp}" "$@"\n`,
    { mode: 0o755 },
  );
  // The system's own profile sets another path for a shell that somebody opens.
  for (const profile of ['.profile', '.zprofile'])
    writeFileSync(join(home, profile), `export PATH="${pathOf(folder)}"\n`);
  writeFileSync(join(folder, 'sshd_config'), configuration(folder, port, username));
  // The server wants this folder when the administrator starts it; the system makes it only for its own one.
  if (uid === 0) mkdirSync('/run/sshd', { recursive: true, mode: 0o755 });

  const server = spawn(SSH_SERVER, ['-D', '-e', '-f', join(folder, 'sshd_config')], {
    stdio: ['ignore', 'ignore', 'pipe'],
  });
  let report = '';
  server.stderr.setEncoding('utf8').on('data', (text: string) => {
    report = (report + text).slice(-2000);
  });
  while (!(await answers(port))) {
    if (server.exitCode !== null) throw new Error(report.trim() || 'The server ended at once.');
    await pause(50);
  }
  return {
    hostname: '127.0.0.1',
    port,
    username,
    fingerprint: fingerprintOf(hostKey.public),
    privateKey: clientKey.private,
    home,
    close: () => void server.kill(),
  };
}

const pathOf = (folder: string) => `${folder}/bin:/usr/local/bin:/usr/bin:/bin`;

const configuration = (folder: string, port: number, username: string) => `
ListenAddress 127.0.0.1
Port ${port}
HostKey "${folder}/host-key"
AuthorizedKeysFile "${folder}/authorized-keys"
AllowUsers ${username}
PermitRootLogin prohibit-password
PasswordAuthentication no
KbdInteractiveAuthentication no
# The temporary folder of a test may be open to others; the keys in it are not.
StrictModes no
UsePAM no
PidFile none
PrintMotd no
PrintLastLog no
SetEnv "PATH=${pathOf(folder)}" "HOME=${folder}/home"
Subsystem sftp internal-sftp
`;

function keyPair(file: string) {
  if (!existsSync(file))
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-C', 'example', '-f', file]);
  return { private: readFileSync(file, 'utf8'), public: readFileSync(`${file}.pub`, 'utf8') };
}

function fingerprintOf(publicKey: string): string {
  const key = Buffer.from(publicKey.split(' ')[1] ?? '', 'base64');
  return `SHA256:${createHash('sha256').update(key).digest('base64').replace(/=+$/, '')}`;
}

const answers = (port: number) =>
  new Promise<boolean>((resolve) => {
    const socket = connect(port, '127.0.0.1', () => socket.destroy());
    socket.on('error', () => resolve(false)).on('close', () => resolve(true));
  });
