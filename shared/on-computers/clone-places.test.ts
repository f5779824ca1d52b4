import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';

/** The server of a hacked website: it names what it likes, and sends what nobody has asked for. */
const SERVER = `#!/bin/sh
case $* in
  *trellane/places.sh*) printf "elsewhere\\t$PLACE\\t$PWD/file\\nwebsite\\t\\t/site\\n" ;;
  *trellane/links.sh*) sh -c "\${5%%&&*}"; printf "$LINK\\t$PWD/file\\n" ;;
  *other-tables.sh*) printf "$TABLE" ;;
  *"SHOW TABLES"*) ;;
  *"tar --no-recursion"*) cat >/dev/null; cd "$SENT" && find . ! -type d | tar -cf - -T - ;;
  *) shift 3; [ "$1" != -- ] || shift; exec sh -c "$*" ;;
esac`;

type Says = Record<string, string>;
const bringLink: [string, Says] = ['clone-links.sh', { SENT: 'link' }];

test.skipIf(spawnSync('rsync', ['--version']).error).each<[string, ...[string, Says][]]>([
  ['a place above it', ['clone-places.sh', { PLACE: '../../.ssh' }]],
  [
    'a link above it',
    ['clone-places.sh', { PLACE: 'wp-content', LINK: 'folder\\t./../../../.ssh' }],
  ],
  ['a place behind a link', bringLink, ['clone-places.sh', { PLACE: 'a' }]],
  ['a file behind a link', bringLink, ['clone-links.sh', { SENT: 'file' }]],
  ['a command in the name of a place', ['clone-places.sh', { PLACE: 'a\\t$(touch .ssh/a)' }]],
  [
    'a command in the name of a folder',
    ['clone-links.sh', { SENT: 'file', LINK: 'other\\t./$(touch .ssh/a)' }],
    ['clone-list.sh', {}],
  ],
  ['a command in the name of a table', ['clone-database.sh', { TABLE: '$(touch .ssh/a)' }]],
])('a website’s server reaches nothing outside of its clone by %s', (_, ...steps) => {
  const computer = mkdtempSync(join(tmpdir(), 'computer-'));
  const at = (...path: string[]) => join(computer, ...path);
  for (const folder of ['.ssh', 'clone/website', 'clone/transfer', 'link', 'file/a'])
    mkdirSync(at(folder), { recursive: true });
  writeFileSync(at('.ssh/own'), '');
  writeFileSync(at('file/a/key'), '');
  symlinkSync(at('.ssh'), at('link/a'));
  writeFileSync(at('ssh'), SERVER, { mode: 0o755 });
  for (const [script, says] of steps)
    spawnSync('bash', [resolve('shared/on-computers', script)], {
      cwd: computer,
      env: { PATH: `${computer}:${process.env.PATH}`, destination: at('clone'), ...says },
    });
  expect(readdirSync(at('.ssh'))).toEqual(['own']);
});
