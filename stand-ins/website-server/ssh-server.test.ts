import { execFileSync } from 'node:child_process';
import { mkdtempSync, realpathSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { hasSshServer, startSshServer } from './ssh-server.ts';

test.runIf(hasSshServer)(
  'everything begins in the account’s home, not in that of whoever started the server',
  async () => {
    const folder = realpathSync(mkdtempSync(join(tmpdir(), 'ssh-')));
    const home = join(folder, 'home');
    const server = await startSshServer({ folder: join(folder, 'server'), home, programs: folder });
    const key = join(folder, 'key');
    writeFileSync(key, server.privateKey, { mode: 0o600 });
    const settings = ['StrictHostKeyChecking=no', 'UserKnownHostsFile=/dev/null', 'LogLevel=ERROR'];
    const options = ['-F', 'none', '-i', key, ...settings.flatMap((setting) => ['-o', setting])];
    const address = `${server.username}@127.0.0.1`;
    try {
      const port = String(server.port);
      const ask = (command: string[], input?: string) =>
        execFileSync('ssh', [...options, '-p', port, address, ...command], { input }).toString();
      expect(ask(['pwd; echo "it\'s"  here'])).toBe(`${home}\nit's here\n`);
      expect(ask([], 'pwd\n')).toContain(`${home}\n`);
      expect(ask(['whoami; id -u'])).not.toMatch(/^root|^0/m);
      execFileSync('scp', ['-q', ...options, '-P', port, key, `${address}:sent`]);
      expect(ask(['ls'])).toBe('sent\n');
    } finally {
      server.close();
    }
  },
);
