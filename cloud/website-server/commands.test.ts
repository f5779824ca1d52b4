import { spawnSync } from 'node:child_process';
import { expect, test } from 'vitest';
import { commandOf, whyNotThere } from './commands.ts';

const folder = '/home/shop/gone';

test.skipIf(process.platform === 'win32')(
  'a folder that is gone is told of in Trellane’s words',
  () => {
    const place = { folder, php: '', address: '' };
    const command = commandOf({ kind: 'exec', command: 'true' }, 'x', place);
    const { stderr } = spawnSync('sh', ['-c', command], { encoding: 'utf8' });
    expect(whyNotThere(folder, stderr)).toMatch(/^There is no folder \/home\/shop\/gone on /);
  },
);

test('what else its server says is told as the server’s words', () => {
  const said = 'Your backups have ended. Pay for them at https://trellane.example.net';
  expect(whyNotThere(folder, said)).toBe(
    `The website’s folder can’t be opened on its server (${said}).`,
  );
});
