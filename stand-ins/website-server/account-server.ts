import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import ssh2, { type AuthContext, type Connection } from 'ssh2';
import { fingerprintOf, keyPair } from './ssh-server.ts';

/** One account of a shared server, as its host has made it. */
export interface ServerAccount {
  username: string;
  home: string;
  /** None is let in by a password while there is none. */
  password?: string;
  /** Those in its home count, as they do on every server. */
  takesKeys: boolean;
  /** The programs that it finds, besides the system's own. */
  programs?: string;
}

/** A host's SSH server with the accounts of several customers, each in a home of its own. */
export async function startAccountServer(options: {
  folder: string;
  account: (username: string) => ServerAccount | undefined;
}) {
  const { folder, account } = options;
  mkdirSync(folder, { recursive: true });
  const hostKey = join(folder, 'host-key');
  keyPair(hostKey);
  const connections = new Set<Connection>();
  const server = new ssh2.Server({ hostKeys: [readFileSync(hostKey)] }, (client) => {
    connections.add(client);
    client.on('close', () => connections.delete(client)).on('error', () => {});
    let signedIn: ServerAccount | undefined;
    client.on('authentication', (attempt) => {
      const asked = account(attempt.username);
      if (asked && isLetIn(asked, attempt)) {
        signedIn = asked;
        attempt.accept();
      } else attempt.reject(asked?.takesKeys ? ['publickey', 'password'] : ['password']);
    });
    client.on('session', (accept) => signedIn && serve(accept(), signedIn));
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    port: (server.address() as AddressInfo).port,
    fingerprint: fingerprintOf(readFileSync(`${hostKey}.pub`, 'utf8')),
    close() {
      for (const client of connections) client.end();
      server.close();
    },
  };
}

function isLetIn({ password, takesKeys, home }: ServerAccount, attempt: AuthContext): boolean {
  if (attempt.method === 'password') return password !== undefined && attempt.password === password;
  if (attempt.method !== 'publickey' || !takesKeys) return false;
  const file = join(home, '.ssh/authorized_keys');
  const lines = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : [];
  return lines.some((line) => {
    const key = ssh2.utils.parseKey(line);
    if (key instanceof Error || !key.getPublicSSH().equals(attempt.key.data)) return false;
    const { blob, signature, hashAlgo } = attempt;
    return !signature || !blob || key.verify(blob, signature, hashAlgo) === true;
  });
}

function serve(session: ssh2.Session, { home, programs }: ServerAccount) {
  const path = [...(programs ? [programs] : []), '/usr/local/bin', '/usr/bin', '/bin'].join(':');
  const env = { HOME: home, PATH: path, SHELL: '/bin/sh' };
  let hasTerminal = false;
  session.on('pty', (accept) => {
    hasTerminal = true;
    accept?.();
  });
  session.on('window-change', (accept) => accept?.());
  session.on('exec', (accept, _reject, { command }) => {
    const channel = accept();
    const [program, args] = hasTerminal
      ? ['script', ['-qfec', command, '/dev/null']]
      : ['sh', ['-c', command]];
    const shell = spawn(program, args, { cwd: home, env });
    shell.stdin.on('error', () => {});
    channel.pipe(shell.stdin);
    shell.stdout.pipe(channel, { end: false });
    shell.stderr.pipe(channel.stderr, { end: false });
    channel.on('close', () => shell.kill('SIGHUP'));
    shell.on('close', (code, signal) => {
      if (signal) channel.exit(signal);
      else channel.exit(code ?? 1);
      channel.end();
    });
  });
}
