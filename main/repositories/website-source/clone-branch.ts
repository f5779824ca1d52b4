import fs from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { HttpClient } from 'isomorphic-git';
import { SafeToolError } from '../../base/errors/index.ts';
import { gitLibrary, keepLineEnds } from '../context/index.ts';
import { incomplete, indexPack } from '../git-formats/index.ts';

const SUM_BYTES = 20;

interface CloneOptions extends HttpClient {
  /** An empty folder, which becomes the repository. */
  dir: string;
  url: string;
  branch: string;
  /** What the branch should hold now. */
  revision: string;
  /** How many commits to bring; all of them when there is none. */
  depth: number | undefined;
  signal: AbortSignal;
}

/**
 * Brings one branch with its history, as `git clone --no-checkout` does. Git's library could do it too, but takes many
 * times as long to find the objects in what has come.
 */
export async function cloneBranch({ dir, url, branch, revision, depth, ...rest }: CloneOptions) {
  const { request, signal } = rest;
  const git = await gitLibrary();
  await git.init({ fs, dir, defaultBranch: branch });
  await git.addRemote({ fs, dir, remote: 'origin', url });
  await keepLineEnds(dir);
  const prefix = `refs/heads/${branch}`;
  const heads = await git.listServerRefs({ http: { request }, url, prefix, protocolVersion: 1 });
  const head = heads.find(({ ref }) => ref === prefix);
  if (!head) throw incomplete();
  if (head.oid !== revision)
    throw new SafeToolError(
      'The repository advanced during download. Refresh its source before retrying; existing files were preserved.',
    );

  const answer = await request({
    url: `${url}/git-upload-pack`,
    method: 'POST',
    headers: {
      accept: 'application/x-git-upload-pack-result',
      'content-type': 'application/x-git-upload-pack-request',
    },
    body: oneByOne([Buffer.from(packRequest(revision, depth))]),
  });
  const pieces: Uint8Array[] = [];
  for await (const piece of answer.body ?? []) pieces.push(piece);
  const { pack, boundary } = readAnswer(Buffer.concat(pieces));
  const index = await indexPack(pack, signal);

  const folder = join(dir, '.git/objects/pack');
  const name = `pack-${pack.toString('hex', pack.length - SUM_BYTES)}`;
  await mkdir(folder, { recursive: true });
  await writeFile(join(folder, `${name}.pack`), pack);
  await writeFile(join(folder, `${name}.idx`), index);
  if (boundary.length) await writeFile(join(dir, '.git/shallow'), `${boundary.join('\n')}\n`);
  await git.writeRef({ fs, dir, ref: `refs/remotes/origin/${branch}`, value: revision });
  // Makes the branch itself, which follows the other one.
  await git.checkout({ fs, dir, ref: branch, noCheckout: true });
}

async function* oneByOne<Item>(items: readonly Item[]) {
  yield* items;
}

/** Git's lines begin with their length in four hexadecimal digits; one of 0 ends a part. */
const END = '0000';
const LENGTH_DIGITS = 4;
const line = (text: string) =>
  `${(text.length + LENGTH_DIGITS + 1).toString(16).padStart(LENGTH_DIGITS, '0')}${text}\n`;

const packRequest = (revision: string, depth?: number) =>
  [
    line(`want ${revision} side-band-64k ofs-delta no-progress`),
    ...(depth ? [line(`deepen ${depth}`)] : []),
    END,
    line('done'),
  ].join('');

const PACK = 1;
const FAILURE = 3;

/** The pack of an answer, and the commits whose parents were left out. */
function readAnswer(answer: Buffer) {
  const boundary: string[] = [];
  const pieces: Buffer[] = [];
  for (let at = 0; at < answer.length; ) {
    const digits = answer.toString('latin1', at, at + LENGTH_DIGITS);
    const next = at + (digits === END ? LENGTH_DIGITS : Number.parseInt(digits, 16));
    if (!(next >= at + LENGTH_DIGITS) || next > answer.length) throw incomplete();
    const content = answer.subarray(at + LENGTH_DIGITS, next);
    if (content[0] === PACK) pieces.push(content.subarray(1));
    else if (content[0] === FAILURE) throw incomplete();
    else
      boundary.push(
        ...(/^shallow ([0-9a-f]{40})/.exec(content.toString('latin1'))?.slice(1) ?? []),
      );
    at = next;
  }
  return { pack: Buffer.concat(pieces), boundary };
}
