import fs from 'node:fs';
import { lstat, mkdtemp, readdir, realpath, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import type { GitHttpRequest, GitHttpResponse } from 'isomorphic-git';
import { z } from 'zod';
import { objectId } from '../../../shared/cloud/index.ts';
import { cloudErrorMessage, diskIsFull, obstacleOf } from '../../../shared/errors/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import { move } from '../../../shared/move.ts';
import type { Session } from '../../account/session/index.ts';
import { SafeToolError, SourceUnfit } from '../../base/errors/index.ts';
import { standingAt } from '../../base/files/index.ts';
import { withTimeLimit } from '../../base/time-limit/index.ts';
import { gitLibrary, plainContextTree } from '../context/index.ts';
import { entriesOnDisk, incomplete, TransferFailed } from '../git-formats/index.ts';
import { cloneBranch } from './clone-branch.ts';
import { noteDownloaded } from './downloaded-states.ts';
import { existingCopy, headOf, sourceHistory } from './existing-copy.ts';
import { safeSourcePath, unfitFor } from './paths.ts';
import { verifyDownload } from './verify-download.ts';

const MiB = 1024 * 1024;
const HISTORY_BYTES = 128 * MiB;
const DOWNLOAD_BYTES = 256 * MiB;
const WORKING_COPY_BYTES = 512 * MiB;
const MOST_FILE_BYTES = 32 * MiB;
const MOST_PATHS = 10_000;
const MOST_REQUEST_BYTES = 2 * MiB;
const HISTORY_MILLISECONDS = 8 * 60_000;
const DOWNLOAD_MILLISECONDS = 15 * 60_000;

export const REPOSITORY_CHANGED =
  'The website’s repository changed during the download. Try again. Existing files were preserved.';
const TOO_LARGE =
  'This repository is larger than the 256 MB download limit. Existing files were preserved.';
const UNSUPPORTED =
  'The repository contains unsupported or conflicting source paths. Existing files were preserved.';
const TOO_MANY =
  'The repository holds more than 10,000 files and folders. Existing files were preserved.';
const FILES_TOO_LARGE =
  'This repository’s files are larger than the 512 MB working copy limit, or one file is over 32 MB. Existing files were preserved.';
const INTERRUPTED =
  'The download of this website’s files was interrupted. Check the connection and try again. Existing files were preserved.';

const repositoryName = z.string().regex(/^[\w.-]+\/[\w.-]+$/);
const binding = z.object({ repository: repositoryName, branch: z.string().min(1) });
type Binding = z.infer<typeof binding>;
const newest = z.object({
  revision: objectId,
  repository: repositoryName.optional(),
  branch: z.string().optional(),
});

export interface CheckoutOptions {
  /** The website's own folder, in which the copy is made. */
  cwd: string;
  endpoint: string;
  /** Whose copy it will be. */
  person: Session;
  signal: AbortSignal;
}

export interface SourceCopy {
  path: string;
  repository: string;
  branch: string;
  revision: string;
  history: 'full' | 'latest-only';
  localChanges?: number;
  missingFiles?: number;
}

/** Makes a verified copy of the website's repository, or answers the one that is there. Nothing existing is changed. */
export async function checkoutGitHubSource(options: CheckoutOptions): Promise<SourceCopy> {
  const { cwd, endpoint, signal } = options;
  const { api } = options.person;
  signal.throwIfAborted();
  const folder = await lstat(cwd);
  if (!folder.isDirectory() || (await realpath(cwd)) !== resolve(cwd))
    throw new SafeToolError(
      'The private website workspace changed. Existing source was preserved.',
    );
  const bound = binding.parse(await api(endpoint));
  const { revision, ...seen } = newest.parse(await api(`${endpoint}/tree`));
  if (
    (seen.repository && seen.repository !== bound.repository) ||
    (seen.branch && seen.branch !== bound.branch)
  )
    throw new SafeToolError(REPOSITORY_CHANGED);

  for (const path of placesFor(options, revision)) {
    // Another website that shares this folder may have what it likes in its own files.
    if ((await remoteOf(path)) !== proxyOf(options)) continue;
    const known = await existingCopy(path, revision, signal);
    if (known && (await headOf(path)).branch === bound.branch)
      return { path, ...bound, revision, ...known };
  }
  const attempt = (milliseconds: number, depth?: number) =>
    withTimeLimit(milliseconds, signal, (limited) =>
      download({ ...options, signal: limited }, bound, revision, depth),
    );
  try {
    return await attempt(HISTORY_MILLISECONDS);
  } catch (error) {
    signal.throwIfAborted();
    if (!mayFallBack(error)) throw error;
  }
  return attempt(DOWNLOAD_MILLISECONDS, 1).catch(inWords(signal));
}

/** Brings what the branch holds now into a copy's Git folder, and answers its commit. The copy's files stay as they are. */
export async function fetchNewest(
  dir: string,
  branch: string,
  { signal, ...options }: Omit<CheckoutOptions, 'cwd'>,
): Promise<string> {
  const git = await gitLibrary();
  await noteDownloaded(dir, branch);
  return withTimeLimit(HISTORY_MILLISECONDS, signal, async (limited) => {
    const { fetchHead } = await git
      .fetch({
        fs,
        dir,
        http: { request: (sent) => proxied({ ...options, signal: limited }, sent) },
        url: proxyOf(options),
        remote: 'origin',
        // What the repository surely has, too, so that the rest alone is sent.
        ref: `refs/remotes/origin/${branch}`,
        remoteRef: `refs/heads/${branch}`,
        singleBranch: true,
        onProgress: () => limited.throwIfAborted(),
      })
      .catch(incompleteUnlessTold(limited));
    if (!fetchHead) throw incomplete();
    await checkTree(dir, {}, limited, fetchHead);
    return fetchHead;
  }).catch(inWords(signal));
}

/** Whether a copy's branch came from GitHub and is there no more: it has got another name, or was joined with others. */
export async function isGoneAtGitHub(
  dir: string,
  branch: string,
  options: Omit<CheckoutOptions, 'cwd'>,
): Promise<boolean> {
  const git = await gitLibrary();
  const known = await git.listBranches({ fs, dir, remote: 'origin' });
  if (!known.includes(branch)) return false;
  const prefix = `refs/heads/${branch}`;
  const heads = await git.listServerRefs({
    http: { request: (sent) => proxied(options, sent) },
    url: proxyOf(options),
    prefix,
    protocolVersion: 1,
  });
  return !heads.some(({ ref }) => ref === prefix);
}

const proxyOf = ({ endpoint, person }: Pick<CheckoutOptions, 'endpoint' | 'person'>) =>
  new URL(`${endpoint}/git`, person.origin).href;

const remoteOf = async (dir: string) =>
  (await gitLibrary()).getConfig({ fs, dir, path: 'remote.origin.url' }).catch(() => undefined);

/** Where its copy may lie. The last place is for a folder that it shares with another website of the same repository. */
function placesFor({ cwd, endpoint }: CheckoutOptions, revision: string) {
  const usual = join(cwd, 'website-source');
  const beside = `${usual}-${revision.slice(0, 12)}`;
  return [usual, beside, `${beside}-${hashOf(endpoint).slice(0, 8)}`] as const;
}

/** The connection broke, or stood still until the time was up. */
const isInterruption = (error: unknown) =>
  error instanceof Error &&
  (error.name === 'TimeoutError' ||
    /terminated|fetch failed/.test(error.message) ||
    obstacleOf(error) !== undefined);

const inWords = (signal: AbortSignal) => (error: unknown) => {
  signal.throwIfAborted();
  throw isInterruption(error) ? new SafeToolError(obstacleOf(error) ?? INTERRUPTED) : error;
};

const incompleteUnlessTold = (signal: AbortSignal) => (error: unknown) => {
  signal.throwIfAborted();
  if (cloudErrorMessage(error) === diskIsFull) throw new SafeToolError(diskIsFull);
  throw error instanceof SafeToolError || isInterruption(error) ? error : incomplete();
};

const mayFallBack = (error: unknown) => error instanceof TransferFailed || isInterruption(error);

const STAGING = '.website-source-';

/** An app that was killed during a download could not clean up. There is one download at a time. */
async function removeLeftovers(cwd: string) {
  for (const name of await readdir(cwd))
    if (name.startsWith(STAGING)) await rm(join(cwd, name), { recursive: true, force: true });
}

async function download(
  options: CheckoutOptions,
  { repository, branch }: Binding,
  revision: string,
  depth?: number,
): Promise<SourceCopy> {
  const { cwd, signal } = options;
  const git = await gitLibrary();
  await removeLeftovers(cwd);
  const staging = await mkdtemp(join(cwd, STAGING));
  const cache = {};
  try {
    await cloneBranch({
      dir: staging,
      url: proxyOf(options),
      branch,
      revision,
      depth,
      request: (sent) => proxied(options, sent, depth),
      signal,
    }).catch(incompleteUnlessTold(signal));
    await verifyDownload(staging, revision, depth, signal).catch(incompleteUnlessTold(signal));
    const paths = await checkTree(staging, cache, signal);
    await git.checkout({ fs, dir: staging, ref: branch, cache });
    if ((await entriesOnDisk(staging, signal)) !== paths) throw new SourceUnfit(UNSUPPORTED);
    await plainContextTree(staging);

    const [usual, beside, apart] = placesFor(options, revision);
    const isShared = ![undefined, proxyOf(options)].includes(await remoteOf(beside));
    const path = !(await standingAt(usual)) ? usual : isShared ? apart : beside;
    if (await standingAt(path))
      throw new SafeToolError(
        'A source recovery copy already exists. Inspect it before another download; existing edits were preserved.',
      );
    signal.throwIfAborted();
    await move(staging, path);
    return { path, repository, branch, revision, history: await sourceHistory(path) };
  } finally {
    await rm(staging, { recursive: true, force: true }).catch(() => {});
  }
}

/** Carries Git's requests to the service, which alone gets the session. */
async function proxied(
  { person, endpoint, signal }: Omit<CheckoutOptions, 'cwd'>,
  { url, method = 'GET', headers, body }: GitHttpRequest,
  depth?: number,
): Promise<GitHttpResponse> {
  signal.throwIfAborted();
  const base = proxyOf({ person, endpoint });
  if (![`${base}/info/refs?service=git-upload-pack`, `${base}/git-upload-pack`].includes(url))
    throw new SafeToolError('Unexpected website source transport destination.');
  const sent: Uint8Array[] = [];
  let bytes = 0;
  for await (const piece of body ?? []) {
    bytes += piece.length;
    if (bytes > MOST_REQUEST_BYTES) throw new SafeToolError('Website source request is too large.');
    sent.push(piece);
  }
  const answer = await fetch(url, {
    method,
    headers: { ...headers, ...person.headers() },
    ...(sent.length && { body: Buffer.concat(sent) }),
    redirect: 'error',
    signal,
  });
  if (!answer.ok || !answer.body) {
    await answer.body?.cancel();
    const sentence = 'The saved GitHub connection could not download this website source.';
    throw [401, 403, 404].includes(answer.status)
      ? new SafeToolError(sentence)
      : new TransferFailed(sentence);
  }
  return {
    url,
    method,
    statusCode: answer.status,
    statusMessage: answer.statusText,
    headers: Object.fromEntries(answer.headers),
    body: counted(answer.body, signal, depth),
  };
}

async function* counted(body: ReadableStream<Uint8Array>, signal: AbortSignal, depth?: number) {
  const most = depth ? DOWNLOAD_BYTES : HISTORY_BYTES;
  let bytes = 0;
  for await (const piece of body) {
    signal.throwIfAborted();
    bytes += piece.length;
    // Without its history it may be small enough.
    if (bytes > most) throw new (depth ? SourceUnfit : TransferFailed)(TOO_LARGE);
    yield piece;
  }
}

/** Refuses what could not stand on every computer, and answers how many files and folders there are. */
async function checkTree(
  dir: string,
  cache: object,
  signal: AbortSignal,
  ref = 'HEAD',
): Promise<number> {
  const git = await gitLibrary();
  const seen = new Set<string>();
  let bytes = 0;
  await git.walk({
    fs,
    dir,
    cache,
    trees: [git.TREE({ ref })],
    async map(path, [entry]) {
      signal.throwIfAborted();
      if (path === '.') return undefined;
      const name = path.normalize('NFC').toLowerCase();
      const mode = await entry?.mode();
      const isKnown = mode !== undefined && [0o40000, 0o100644, 0o100755].includes(mode);
      if (seen.size >= MOST_PATHS) throw new SourceUnfit(TOO_MANY);
      if (seen.has(name) || !safeSourcePath(path) || !isKnown) throw unfitFor(UNSUPPORTED, path);
      seen.add(name);
      if (mode === 0o40000) return undefined;
      const content = await entry?.content().catch(() => undefined);
      if (!content) throw unfitFor(UNSUPPORTED, path);
      bytes += content.length;
      if (content.length > MOST_FILE_BYTES) throw unfitFor(FILES_TOO_LARGE, path);
      if (bytes > WORKING_COPY_BYTES) throw new SourceUnfit(FILES_TOO_LARGE);
      return undefined;
    },
  });
  return seen.size;
}
