/*
 * Runs `cloudCopySource` against a scripted transport and looks at what arrives. `HONEST` holds a
 * good answer for each action that the tests need, and `copied` lays a test's own answers over
 * them. It then reads the snapshot as a consumer would: the files, the database and last the
 * revision check. The failing cases alter an answer or the current source and expect the whole run
 * to reject.
 */
import { createHash } from 'node:crypto';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { CopyAction, CopySource } from '../../../shared/cloud/index.ts';
import type { SiteCopyReceipt } from '../jobs/index.ts';
import { cloudCopySource } from './cloud-source.ts';

const operationId = '10000000-0000-4000-8000-000000000000';
const digestOf = (text: string) => createHash('sha256').update(text).digest('hex');
const binding = digestOf('binding');
const source: CopySource = {
  sourceId: operationId,
  binding,
  environment: 'production',
  url: 'https://a.example',
  localFirst: false,
  policyRevision: 1,
};

/**
 * Each text is three bytes long, which gives the `fileBytes` of 6 in the manifest.
 */
const files = ['one', 'two'].map((text) => ({
  path: `${text}.txt`,
  bytes: text.length,
  sha256: digestOf(text),
}));
/**
 * Has to agree with `files` in every count and digest, or the honest run would fail as well. The
 * file digest is taken over one JSON line per file with the keys in the order path, bytes, sha256,
 * as the source hashes them. Without folders the folder digest is that of empty text.
 */
const manifest = {
  schema: 1,
  jobId: operationId,
  binding,
  capturedAt: '2026-01-01T00:00:00Z',
  files: 2,
  fileBytes: 6,
  pages: 1,
  fileDigest: digestOf(files.map((file) => `${JSON.stringify(file)}\n`).join('')),
  directories: 0,
  directoryPages: 0,
  directoryDigest: digestOf(''),
  database: { bytes: 3, sha256: digestOf('SQL') },
};
const state = (more: object) => ({
  identity: { jobId: operationId, binding },
  filesCopied: 0,
  bytesCopied: 0,
  ...more,
});
const encoded = (text: string) => Buffer.from(text).toString('base64');

/** The answers of an honest service, by what was asked for. */
const HONEST: Record<string, unknown> = {
  begin: {},
  status: state({ state: 'complete', snapshot: manifest }),
  page: files,
  batch: {
    items: [
      { index: 0, data: encoded('one') },
      { index: 1, data: encoded('two') },
    ],
    next: 2,
  },
  chunk: { offset: 0, bytes: encoded('SQL'), total: 3 },
};

async function copied(
  answers: Record<string, unknown>,
  now = source,
  former?: SiteCopyReceipt,
  asked: string[] = [],
) {
  const signal = new AbortController().signal;
  const rpc = async ({ action }: CopyAction) => {
    asked.push(action);
    // An answer of the test replaces the honest one for that action. An Error among them is
    // thrown, like a request that failed.
    const answer = { ...HONEST, ...answers }[action];
    if (answer instanceof Error) throw answer;
    return answer;
  };
  const open = cloudCopySource({
    transport: { rpc, current: async () => now },
    source,
    operationId,
    resume: false,
    former: async () => former,
  });
  const snapshot = await open(undefined, 'job', signal);
  const contents: string[] = [];
  // A file held by a former copy is noted by its place, any other by its text, so the result shows
  // where each one came from.
  for await (const { bytes, former } of snapshot.files)
    contents.push(former?.place ?? Buffer.from(bytes as Buffer).toString());
  for await (const chunk of (await snapshot.database(signal)) as AsyncIterable<Buffer>)
    contents.push(chunk.toString());
  // Comes after everything was read, and is the step that notices a website that has moved.
  await snapshot.currentRevision(signal);
  return contents;
}

test('a website arrives whole, also when the answer to the first request is lost', async () => {
  const whole = ['one', 'two', 'SQL'];
  expect(await copied({})).toEqual(whole);
  // When `begin` fails, the source asks for the status instead, and that answer proves that the
  // export exists.
  expect(await copied({ begin: new Error('fetch failed') })).toEqual(whole);
  // `localFirst` is not among the fields that the final check compares, so a change there does not
  // end the copy.
  expect(await copied({}, { ...source, localFirst: true })).toEqual(whole);
});

test('what a former copy holds is not asked for again', async () => {
  const backup = mkdtempSync(join(tmpdir(), 'backup-'));
  const receipt = (held: typeof files, backupDirectory = backup) =>
    ({
      backupDirectory,
      files: held.map((file) => ({ ...file, path: `website/${file.path}` })),
    }) as SiteCopyReceipt;
  const [one, two] = ['one.txt', 'two.txt'].map((name) => join(backup, 'website', name));
  const asked: string[] = [];
  expect(await copied({}, source, receipt(files), asked)).toEqual([one, two, 'SQL']);
  // No 'page' and no 'batch' is asked for, since the former copy supplies both the list and the
  // files. The first 'status' finds the export complete, the second belongs to the final revision
  // check.
  expect(asked).toEqual(['begin', 'status', 'chunk', 'status']);

  // The receipt gives `two.txt` 4 bytes where the manifest has 3, so only that file must be
  // fetched. The batch therefore begins at index 1 and ends at 2.
  const batch = { items: [{ index: 1, data: encoded('two') }], next: 2 };
  const changed = receipt(files.map((file, index) => (index ? { ...file, bytes: 4 } : file)));
  expect(await copied({ batch }, source, changed)).toEqual([one, 'two', 'SQL']);
  // It has made room for this one: everything comes together, and not file by file.
  const gone = receipt(files, join(backup, 'gone'));
  expect(await copied({}, source, gone)).toEqual(['one', 'two', 'SQL']);
});

// The second value replaces honest answers; the third, where given, is the source that the website
// has at the end. The base64 case lacks its last character, so encoding the decoded bytes again
// does not give the same text.
test.each<[string, Record<string, unknown>, CopySource?]>([
  [
    'another export',
    {
      status: state({
        identity: { jobId: operationId, binding: digestOf('x') },
        state: 'complete',
        snapshot: manifest,
      }),
    },
  ],
  [
    'a manifest with too few pages',
    { status: state({ state: 'complete', snapshot: { ...manifest, pages: 0 } }) },
  ],
  ['a page that lacks a file', { page: files.slice(1) }],
  [
    'another file than the digest was taken over',
    { page: [files[0], { ...files[1], path: 'b.txt' }] },
  ],
  ['another content', { batch: { items: [{ index: 0, data: encoded('oNe') }], next: 1 } }],
  [
    'a batch that leaves a file out',
    { batch: { items: [{ index: 0, data: encoded('one') }], next: 2 } },
  ],
  ['a small file that should come in chunks', { batch: { items: [], next: 0 } }],
  ['base64 without its end', { batch: { items: [{ index: 0, data: 'b25' }], next: 1 } }],
  ['a database of another size', { chunk: { offset: 0, bytes: encoded('SQ'), total: 2 } }],
  ['a chunk without a byte', { chunk: { offset: 0, bytes: '', total: 3 } }],
  ['a website that has moved meanwhile', {}, { ...source, url: 'https://b.example' }],
])('%s ends the copy', async (_, answers, now) => {
  await expect(copied(answers, now)).rejects.toThrow('could not be verified');
});

test('a copy ends with the reason why the service could not read the website', async () => {
  // An interrupted export that names an error is told in the service's own words, not with the
  // general sentence of the cases above.
  const status = state({ state: 'interrupted', error: 'The server has no room.' });
  await expect(copied({ status })).rejects.toThrow('The server has no room.');
});
