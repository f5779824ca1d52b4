/*
 * Tries the preparation against a small release made in a temporary folder and served by a web
 * server on this computer, which counts the downloads. The server reads `archive` at each request,
 * so a case can describe one archive and then serve another. Before each test the root is new, the
 * archive is packed again and the count is 0.
 */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import {
  appendFileSync,
  chmodSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { type CopyRuntimeRelease, createRuntimePreparation } from './index.ts';
import { copyRuntimeTreeHash } from './tree-digest.ts';

const NAME = 'database-1';
const REFUSED =
  'The database verification tools could not be verified. Existing copies were preserved.';

const made = mkdtempSync(join(tmpdir(), 'release-'));
mkdirSync(join(made, NAME, 'bin'), { recursive: true });
for (const name of ['mysqld', 'mysql'])
  writeFileSync(join(made, NAME, 'bin', name), name, { mode: 0o755 });
symlinkSync('mysql', join(made, NAME, 'bin/client'));
// The fifth argument is the program's path, after `--verify`, `--strict`, `-R` and the
// requirement. The script passes a file whose content has `mysql` in it, which holds for both
// programs.
writeFileSync(join(made, 'codesign'), '#!/bin/sh\ngrep -q mysql "$5"\n', { mode: 0o755 });

let archive = pack(NAME);
let downloads = 0;
const server = createServer((_request, answer) => {
  downloads += 1;
  answer.end(archive);
}).listen(0, '127.0.0.1');
await new Promise((done) => server.once('listening', done));
afterAll(() => server.close());

function pack(...names: string[]) {
  return execFileSync('tar', ['-czf', '-', '-C', made, ...names]);
}

/**
 * The tree is hashed from the folder as it stands at the call, so a file added later isn't
 * covered.
 */
const releaseOf = async (bytes: Buffer): Promise<CopyRuntimeRelease> => ({
  name: NAME,
  address: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
  bytes: bytes.length,
  sha256: createHash('sha256').update(bytes).digest('hex'),
  tree: await copyRuntimeTreeHash(join(made, NAME)),
  requirement: 'anchor',
});

let root: string;
const { signal } = new AbortController();
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'tools-'));
  archive = pack(NAME);
  downloads = 0;
});

test('the database’s programs are fetched once, whoever asks, and looked at again each time', async () => {
  const prepareRuntime = createRuntimePreparation(await releaseOf(archive), join(made, 'codesign'));
  // The second call comes while the first still runs and gets the same promise, hence the very
  // same object.
  const [one, other] = await Promise.all([1, 2].map(() => prepareRuntime({ root, signal })));
  expect(one).toBe(other);
  expect(readFileSync(one?.server ?? '', 'utf8')).toBe('mysqld');
  await prepareRuntime({ root, signal });
  expect(downloads).toBe(1);
  // The script can still read the file and passes it, so it is the tree's hash that refuses the
  // changed mode.
  chmodSync(one?.client ?? '', 0o644);
  await expect(prepareRuntime({ root, signal })).rejects.toThrow(REFUSED);
});

test.each([
  [
    'a byte more',
    async () => {
      const release = await releaseOf(archive);
      archive = Buffer.concat([archive, Buffer.from('x')]);
      return release;
    },
  ],
  [
    'a file beside its folder',
    async () => {
      // Size and checksum fit this archive, so it gets as far as the listing, where the second
      // name is refused.
      archive = pack(NAME, 'codesign');
      return releaseOf(archive);
    },
  ],
  [
    'other content than the known one',
    async () => {
      const release = await releaseOf(archive);
      appendFileSync(join(made, NAME, 'more'), 'x');
      archive = pack(NAME);
      // Everything describes the new archive except the tree, so only the look at the unpacked
      // folder can refuse it.
      return { ...(await releaseOf(archive)), tree: release.tree };
    },
  ],
])('an archive with %s leaves nothing behind', async (_, releaseWith) => {
  const prepareRuntime = createRuntimePreparation(await releaseWith(), join(made, 'codesign'));
  await expect(prepareRuntime({ root, signal })).rejects.toThrow(REFUSED);
  // Even the working folder within the root has to be gone after a refusal.
  expect(readdirSync(root)).toEqual([]);
});

test('a computer without the programs, and without an archive of them, is told what to install', async () => {
  const prepareRuntime = createRuntimePreparation(undefined);
  await expect(prepareRuntime({ root, signal })).rejects.toThrow('Install Local, then try again.');
});
