import { spawn } from 'node:child_process';
import { mkdirSync, readFileSync } from 'node:fs';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import ssh2, { type Connection } from 'ssh2';
import { fingerprintOf, keyPair } from './ssh-server.ts';

export const PASSWORD_ACCOUNT = { username: 'harbor', password: 'stand-in password' };

/** A host that takes no keys, as many small ones do: whoever signs in needs the account's password. */
export async function startPasswordHost({ folder, home }: { folder: string; home: string }) {
  mkdirSync(folder, { recursive: true });
  mkdirSync(home, { recursive: true });
  keyPair(join(folder, 'host-key'));
  const connections = new Set<Connection>();
  const server = new ssh2.Server(
    { hostKeys: [readFileSync(join(folder, 'host-key'))] },
    (client) => {
      connections.add(client);
      client.on('close', () => connections.delete(client)).on('error', () => {});
      client.on('authentication', (attempt) => {
        const { username, password } = PASSWORD_ACCOUNT;
        const isRight =
          attempt.method === 'password' &&
          attempt.username === username &&
          attempt.password === password;
        if (isRight) attempt.accept();
        else attempt.reject(['password']);
      });
      client.on('session', (accept) => serve(accept(), home));
    },
  );
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  return {
    port: (server.address() as AddressInfo).port,
    fingerprint: fingerprintOf(readFileSync(join(folder, 'host-key.pub'), 'utf8')),
    close() {
      for (const client of connections) client.end();
      server.close();
    },
  };
}

function serve(session: ssh2.Session, home: string) {
  session.on('exec', (accept, _reject, { command }) => {
    const channel = accept();
    const shell = spawn('sh', ['-c', command], {
      cwd: home,
      env: { HOME: home, PATH: '/usr/local/bin:/usr/bin:/bin' },
    });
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
