/*
 * Runs copies, receipts and jobs against real folders on disk, with a made-up website as the
 * source. That website notes which contents are really read, so a test can tell reused data from
 * fetched data. Most tests make one copy, change something in the folders or the source, and copy
 * or verify again under the same job. All of them share `root`, which is made anew before each
 * test and which helpers read at the moment they are called.
 */
import {
  chmodSync,
  chownSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, expect, test } from 'vitest';
import { hashOf } from '../../../shared/hash.ts';
import {
  CopyDatabaseError,
  type CopyOrder,
  type CopySnapshotSource,
  copySiteSnapshot,
  SiteCopyJobs,
  verifySiteCopyReceipt,
} from './index.ts';

/**
 * `sourceRevision` has to equal the `revision` of the source below, or the copy stops before it
 * takes any file.
 */
const scope = {
  accountId: 'ann',
  orgId: 'org',
  siteId: 'bakery',
  environment: 'production',
  sourceId: 'source',
  sourceRevision: '1',
};
/**
 * Fixed, so that a second call goes on with the same job; without it `copySiteSnapshot` would draw
 * a random ID.
 */
const JOB = '0a000000-0000-4000-8000-000000000001';

let root: string;
beforeEach(() => {
  // `mkdtempSync` makes a folder for its owner alone, as the copy demands of its root.
  root = mkdtempSync(join(tmpdir(), 'copy-'));
});

interface Website {
  files?: Record<string, string>;
  directories?: string[];
  database?: string;
}

/** A website that counts what is read of it. */
function websiteOf({ files = { 'index.php': 'hello' }, directories, database = 'dump' }: Website) {
  const read: string[] = [];
  // The body of a generator runs only when its first chunk is asked for, so being listed doesn't
  // count as being read.
  async function* bytes(name: string, text: string) {
    read.push(name);
    yield Buffer.from(text);
  }
  // A function, because a generator can be used up only once: each opening needs new ones, while
  // `read` goes on counting across them.
  const source = (): CopySnapshotSource => ({
    snapshotId: 'snapshot',
    revision: '1',
    capturedAt: '2030-01-02T03:04:05.000Z',
    directories: directories && listed(directories),
    files: listed(
      Object.entries(files).map(([path, text]) => ({ path, bytes: bytes(path, text) })),
    ),
    database: () => bytes('database.sql', database),
    currentRevision: async () => '1',
    close() {},
  });
  const order: CopyOrder = {
    scope,
    openSnapshot: async () => source(),
    preflight: async () => {},
    // The answer becomes the evidence in the receipt and must not be blank. For `dump` it is
    // "restored 4 characters".
    verifyDatabase: async (path) => `restored ${readFileSync(path, 'utf8').length} characters`,
  };
  return { order, read, source };
}

async function* listed<Item>(items: Item[]) {
  yield* items;
}

const copy = (order: CopyOrder) => copySiteSnapshot({ ...order, root, jobId: JOB });
/**
 * Everything in the root, so a forgotten lock or partial folder shows up as well.
 */
const left = () => readdirSync(root).sort();

test('a copy and its backup hold the same, empty folders too, and outlive a second press', async () => {
  // An empty file, a space and a letter beyond ASCII in a name, and a folder without files.
  const { order, read } = websiteOf({
    files: { 'index.php': '<?php', 'wp-content/a b/ї.txt': 'text', empty: '' },
    directories: ['wp-content', 'wp-content/uploads'],
  });
  const receipt = await copy(order);
  expect(receipt.capturedAt).toBe('2030-01-02T03:04:05.000Z');
  expect(left()).toEqual([`backup-${JOB}`, `working-${JOB}`]);
  for (const folder of [receipt.workingDirectory, receipt.backupDirectory]) {
    expect(readFileSync(join(folder, 'website/wp-content/a b/ї.txt'), 'utf8')).toBe('text');
    expect(readdirSync(join(folder, 'website/wp-content/uploads'))).toEqual([]);
  }
  expect(await copy(order)).toEqual(receipt);
  // Three files and the database make four reads, so the second call took nothing from the source.
  expect(read).toHaveLength(4);
});

test.each([
  [{ files: {} }, 'The source returned no website files.'],
  [{ database: '' }, 'The database export was empty.'],
  [{ files: { 'A.txt': '', 'a.txt': '' } }, 'The source has duplicate file paths.'],
  [{ files: { 'Images/a': '', 'images/b': '' } }, 'The source has aliased directory paths.'],
  [{ directories: ['Images', 'images'] }, 'The source has aliased directory paths.'],
  [{ directories: ['a', 'a'] }, 'The source has duplicate directory paths.'],
  ...['', '/a', 'a//b', 'a/../b', './a', 'c:/a', 'a\\b', 'a\0b'].map(
    (path) => [{ files: { [path]: '' } }, 'The source contains an unsafe file path.'] as const,
  ),
] as [Website, string][])('a website with %j is refused', async (website, sentence) => {
  await expect(copy(websiteOf(website).order)).rejects.toThrow(sentence);
  // The partial folder stays after a refusal, while neither a finished copy nor a lock is left.
  expect(left()).toEqual([`.partial-${JOB}`]);
});

// The last column is a part of the expected message: `entry` and `directory` tell the two kinds of
// unexpected things in the tree apart. `HELLO` is as long as `hello`, so the size matches and only
// the hash gives it away. The hard link leaves the content alone but raises the link count to 2.
test.each([
  ['a file more', (working: string) => writeFileSync(join(working, 'website/new'), ''), 'entry'],
  ['a folder more', (working: string) => mkdirSync(join(working, 'website/new')), 'directory'],
  [
    'other content of the same length',
    (working: string) => writeFileSync(join(working, 'website/index.php'), 'HELLO'),
    'Copied file changed: website/index.php',
  ],
  [
    'a second name of a file',
    (working: string) => linkSync(join(working, 'website/index.php'), `${working}.link`),
    'Copied file changed: website/index.php',
  ],
  [
    'a link',
    (working: string) => {
      // The old file has to go first, as a link can't be made over an existing name.
      rmSync(join(working, 'website/index.php'));
      symlinkSync('/etc/hostname', join(working, 'website/index.php'));
    },
    'linked entry',
  ],
] as const)('%s makes a copy worthless', async (_, change, sentence) => {
  const receipt = await copy(websiteOf({}).order);
  change(receipt.workingDirectory);
  await expect(verifySiteCopyReceipt(receipt)).rejects.toThrow(sentence);
});

test('a copy takes what a former one holds, unless that has changed, and shares no file with it', async () => {
  const files = { 'a.jpg': 'bread', 'b.jpg': 'cakes' };
  const former = await copy(websiteOf({ files }).order);
  const inFormer = (path: string) => join(former.backupDirectory, 'website', path);
  // The backup's files are read-only, so this one is removed and written anew. `other` has the
  // five letters of `cakes`, which leaves the difference to the hash.
  rmSync(inFormer('b.jpg'));
  writeFileSync(inFormer('b.jpg'), 'other');

  const { order, read, source } = websiteOf({ files });
  // Pairs of a path and the rest of its entry, that is, size and hash, which is what a former file
  // needs besides its place.
  const known = former.files.map(({ path, ...content }) => [path, content] as const);
  const knowing = async function* () {
    for await (const file of source().files) {
      const [, content] = known.find(([path]) => path === `website/${file.path}`) ?? [];
      yield { ...file, ...(content && { former: { ...content, place: inFormer(file.path) } }) };
    }
  };
  // No job ID here: this is a new job in a root of its own, not the continuation of the former
  // one.
  const next = await copySiteSnapshot({
    ...order,
    openSnapshot: async () => ({ ...source(), files: knowing() }),
    root: join(root, 'next'),
  });
  // The stream of `a.jpg` was never started. `b.jpg` failed its hash and was fetched, and the
  // database has no former file to come from.
  expect(read).toEqual(['b.jpg', 'database.sql']);
  expect(next.files).toEqual(former.files);
  // If the two copies were hard links to one file, this change would reach the former backup too.
  writeFileSync(join(next.workingDirectory, 'website/a.jpg'), 'BREAD');
  expect(readFileSync(inFormer('a.jpg'), 'utf8')).toBe('bread');
});

test('whoever looks at a copy in the Finder leaves it as good as it was', async () => {
  // One `.DS_Store` belongs to the website and is in the receipt; the one written below in
  // `website` is not. Both may have any content.
  const files = { 'index.php': '<?php', 'wp-content/.DS_Store': 'of the maker' };
  const { order } = websiteOf({ files });
  const receipt = await copy(order);
  for (const folder of [receipt.workingDirectory, receipt.backupDirectory])
    for (const place of ['website', 'website/wp-content'])
      writeFileSync(join(folder, place, '.DS_Store'), 'as the Finder has left it');
  expect(await verifySiteCopyReceipt(receipt)).toBe(true);
  // The exception is for plain files: the check for links comes before the one for names.
  rmSync(join(receipt.workingDirectory, 'website/.DS_Store'));
  symlinkSync('/etc/hostname', join(receipt.workingDirectory, 'website/.DS_Store'));
  await expect(verifySiteCopyReceipt(receipt)).rejects.toThrow('linked entry');
});

describe('an interrupted copy', () => {
  const files = { a: 'one', b: 'two', c: 'three' };

  async function interrupted() {
    const website = websiteOf({ files });
    // Fails when the database is asked for, after the three files have been written and entered in
    // the journal.
    const failing = {
      ...website.order,
      openSnapshot: async () => ({
        ...website.source(),
        database: () => {
          throw new Error('The line is down.');
        },
      }),
    };
    await expect(copy(failing)).rejects.toThrow('The line is down.');
    return website;
  }

  test('asks only for what is missing', async () => {
    const { order, read } = await interrupted();
    // `splice(0)` also empties the list, so the next expectation sees only what the second run
    // reads.
    expect(read.splice(0)).toEqual(['a', 'b', 'c']);
    await copy(order);
    expect(read).toEqual(['database.sql']);
  });

  test('goes on only from what has arrived, and with the same state of the website', async () => {
    // Each attempt below fails and leaves the partial folder, so one interrupted copy serves them
    // all. The damage on disk comes last, since it would stop the others too.
    const { order, source } = await interrupted();
    // The journal has kept `snapshot` as the ID, and a copy can't go on from another one.
    const other = { ...source(), snapshotId: 'other' };
    await expect(copy({ ...order, openSnapshot: async () => other })).rejects.toThrow(
      'The source changed before copying. Refresh its connection and retry.',
    );
    // The journal holds three files and this website lists two, which is noticed only after the
    // list has ended.
    await expect(copy(websiteOf({ files: { a: 'one', b: 'two' } }).order)).rejects.toThrow(
      'The resumed snapshot no longer lists the same website files.',
    );
    const changed = { ...files, b: 'TWO' };
    // Here the source gives hashes. That of `b` differs from the journal's, so the copy stops
    // although ID and names are the same.
    const known = async function* () {
      for (const [path, text] of Object.entries(changed))
        yield { path, bytes: Buffer.from(text), sha256: hashOf(text) };
    };
    const anew = { ...source(), files: known() };
    await expect(copy({ ...order, openSnapshot: async () => anew })).rejects.toThrow(
      'The source changed before copying. Refresh its connection and retry.',
    );
    // Same length as `two`, so only reading the file again can find it.
    writeFileSync(join(root, `.partial-${JOB}/website/b`), 'TWO');
    await expect(copy(order)).rejects.toThrow('Copied file changed: website/b');
  });

  test('takes the database anew when the website was read again since', async () => {
    const first = websiteOf({ files });
    // Runs after the pull, so files and database are already in the journal when it fails.
    const verifyDatabase = async () => {
      throw new Error('The restore was interrupted.');
    };
    await expect(copy({ ...first.order, verifyDatabase })).rejects.toThrow('interrupted');
    const { order, source } = websiteOf({ files, database: 'DUMP' });
    // `DUMP` is as long as `dump`, and only its hash tells that the database must be fetched
    // again. The files carry no hash and are kept.
    const anew = { ...source(), databaseSha256: hashOf('DUMP') };
    const { database } = await copy({ ...order, openSnapshot: async () => anew });
    expect(database.sha256).toBe(hashOf('DUMP'));
  });

  test('is not held up by the lock of a killed one', async () => {
    const { order } = await interrupted();
    // Writes a lock file by hand, with the process number in its name and, if given, its time in
    // seconds since 1970.
    const lock = (pid: number, seconds?: number) => {
      const file = join(root, `.copy-lock-${JOB}-${pid}-${JOB}`);
      writeFileSync(file, '');
      if (seconds !== undefined) utimesSync(file, seconds, seconds);
      return file;
    };
    // The parent process is alive and isn't this one, so its fresh lock has to be respected.
    const running = lock(process.ppid);
    await expect(copy(order)).rejects.toThrow('Another process is already copying this job.');
    rmSync(running);
    // Three locks that must not hold: one with this process's own number, one of a living process
    // but from 1970, and one with a number far above those that systems usually give out. The list
    // of the root then shows that they are gone as well.
    lock(process.pid);
    lock(process.ppid, 1);
    lock(2 ** 30);
    await copy(order);
    expect(left()).toEqual([`backup-${JOB}`, `working-${JOB}`]);
  });
});

/** Root may write what is closed to everybody; people are no root. */
async function asOrdinaryAccount(work: () => Promise<void>) {
  const { seteuid } = process;
  // Ordinary accounts, and systems without `seteuid`, run the work as it is.
  if (process.getuid?.() !== 0 || !seteuid) return work();
  const place = mkdtempSync('/tmp/account-');
  // Comes before the change of account, because giving a folder away takes root's rights.
  chownSync(place, 65534, 65534);
  // Replaces the root from `beforeEach`; the helpers pick up the new one because they read the
  // variable when called.
  root = join(place, 'copy');
  seteuid(65534);
  try {
    // Made under the changed account, since a copy demands that its root belongs to the user who
    // runs it.
    mkdirSync(root, { mode: 0o700 });
    await work();
  } finally {
    // Back to root first: the closed folders could not be emptied otherwise, and later tests
    // expect the account they began with.
    seteuid(0);
    rmSync(place, { recursive: true });
  }
}

test('what a crash has left of a backup is in nobody’s way, though it is closed against changes', () =>
  asOrdinaryAccount(async () => {
    const { order, read } = websiteOf({ directories: ['folder'] });
    const receipt = await copy(order);
    // Would not throw for root, hence the wrapper.
    expect(() => writeFileSync(join(receipt.backupDirectory, 'website/index.php'), '')).toThrow();
    // As after a kill before the copy had its place: with both receipts it is whole, with one it isn't.
    const staging = join(root, `.partial-${JOB}`);
    // Undoes the last step of publishing, so copy and backup are both whole but the copy isn't in
    // its place.
    renameSync(receipt.workingDirectory, staging);
    expect(await copy(order)).toEqual(receipt);
    renameSync(receipt.workingDirectory, staging);
    // The top folder of the backup is closed too, and nothing can be removed from it until it is
    // opened. It is closed again afterwards, so that the cleanup meets it as a crash would leave
    // it.
    chmodSync(receipt.backupDirectory, 0o700);
    rmSync(join(receipt.backupDirectory, '.trellane-copy-receipt.json'));
    chmodSync(receipt.backupDirectory, 0o500);
    // Stands for the remains of a restore, which must be gone at the end as well.
    mkdirSync(join(root, `.restore-${JOB}-abcdef`));
    await copy(order);
    expect(left()).toEqual([`backup-${JOB}`, `working-${JOB}`]);
    // One file and the database, both read by the first copy; the two later calls worked from the
    // disk.
    expect(read).toHaveLength(2);
  }));

describe('the jobs', () => {
  // Each call makes a new object over the same root, so what it knows comes from the disk, as
  // after a restart.
  const jobs = (text = 'How to') => {
    const addressOf = async () => 'https://harborbakery.example';
    return new SiteCopyJobs({ root, deviceId: 'laptop', guide: { text, addressOf } });
  };
  // Waits until the job has ended in whatever way, and answers its last status.
  const settled = async (all: SiteCopyJobs) => {
    await expect.poll(async () => (await all.status(scope))?.state).not.toBe('running');
    return all.status(scope);
  };

  test('keep what has arrived when the person leaves, and refuse what began before that', async () => {
    const { order, source } = websiteOf({});
    const slow = {
      ...order,
      openSnapshot: async () => ({
        ...source(),
        // Stays pending until the job is aborted, which holds the copy in the database phase.
        database: (signal: AbortSignal) =>
          new Promise<never>((_, reject) => {
            signal.addEventListener('abort', () => reject(signal.reason));
          }),
      }),
    };
    const all = jobs();
    const { jobId } = await all.start(slow);
    // A second start while the job runs joins it instead of beginning another.
    expect(await all.start(slow)).toMatchObject({ jobId, state: 'running' });
    // In this phase the one file is already in the journal, so `filesCopied: 1` below doesn't
    // depend on timing.
    await expect.poll(async () => (await all.status(scope))?.phase).toBe('exporting-database');
    // Not awaited: it has to be under way when `stop` is called, and must then be refused.
    const late = all.start(order);
    const stopped = all.stop();
    await expect(late).rejects.toThrow('The signed-in copy context changed.');
    await stopped;
    expect(await jobs().status(scope)).toMatchObject({ jobId, state: 'cancelled', filesCopied: 1 });

    // The cancelled job goes on under its old ID.
    await all.start(order);
    expect(await settled(all)).toMatchObject({ jobId, state: 'complete', phase: 'complete' });
    const { receipt } = await jobs().inspect(scope);
    expect(receipt?.files).toHaveLength(1);
    // The guide lies next to the backup folder, not in it, so the backup still matches its
    // receipt.
    const beside = join(receipt?.backupDirectory ?? '', '../How to bring this website back.md');
    // Backslashes are doubled because the text becomes a regular expression; the day and time of
    // the copy may be any.
    const top = `# https://harborbakery.example, \\d+ \\w+ \\d+ at [\\d:]+ UTC\n\n`;
    expect(readFileSync(beside, 'utf8')).toMatch(new RegExp(`^${top}How to$`));
    // An older app has left its own there.
    writeFileSync(beside, 'How it was');
    await jobs('How to do it').renewGuides();
    expect(readFileSync(beside, 'utf8')).toMatch(new RegExp(`^${top}How to do it$`));
  });

  test('call no copy complete before its receipt can be read, however often they are asked', async () => {
    const all = jobs();
    await all.start(websiteOf({}).order);
    // Eight callers ask without a pause until the job has ended. State and receipt are taken from
    // one answer, so a single "complete" without a receipt would fail the test.
    const asked = Array.from({ length: 8 }, async () => {
      for (;;) {
        const { job, receipt } = await all.inspect(scope);
        if (job?.state !== 'running') return { state: job?.state, hasReceipt: Boolean(receipt) };
      }
    });
    for (const answer of await Promise.all(asked))
      expect(answer).toEqual({ state: 'complete', hasReceipt: true });
  });

  test('tell why a restore has failed, and no secret of it', async () => {
    const { order } = websiteOf({});
    // `text` is no member of the record and must not come back in the status, though the error
    // carries it.
    const failure = { stage: 'import', exitCode: 1, databaseCode: 1064, text: 'secret' } as const;
    const verifyDatabase = async () => {
      throw new CopyDatabaseError(failure);
    };
    const all = jobs();
    await all.start({ ...order, verifyDatabase });
    const { text: _, ...known } = failure;
    expect((await settled(all))?.failure).toEqual(known);
    expect(await all.discardUnfinished(scope)).toBe(true);
    // Discarding takes the record along with the partial folder.
    expect(left()).toEqual([]);
  });

  test('make room by removing old copies, closed backups too', () =>
    asOrdinaryAccount(async () => {
      const { order } = websiteOf({});
      const all = jobs();
      await all.start(order);
      await settled(all);
      // A complete copy isn't unfinished, so nothing is discarded and the answer is false.
      expect(await all.discardUnfinished(scope)).toBe(false);
      const second = { ...scope, siteId: 'second' };
      await all.start({ ...order, scope: second });
      // Stops the second copy right after its start, which leaves an ended job without a captured
      // time.
      await all.stop();
      const ended = await jobs().ended();
      expect(
        ended.map(({ scope: { siteId }, capturedAt }) => [siteId, Boolean(capturedAt)]),
      ).toEqual([
        ['bakery', true],
        ['second', false],
      ]);
      // Runs as an ordinary account, so the closed backup really has to be opened before it can be
      // removed.
      for (const known of ended) expect(await all.remove(known.scope)).toBe(true);
      expect(left()).toEqual([]);
    }));

  test('read the record of an ended copy once, as it lists all files of the website', async () => {
    const all = jobs();
    await all.start(websiteOf({}).order);
    await settled(all);
    const [name = ''] = left().filter((entry) => entry.endsWith('.json'));
    const record = join(root, name);
    const day = new Date('2030-01-02');
    // A fixed time that can be set again after the next write.
    utimesSync(record, day, day);
    const [known] = await all.ended();
    // Blanks of the same length under the same time: from outside the record looks unchanged.
    // Reading it again would find no record, so the equal answer shows that the first reading was
    // kept.
    writeFileSync(record, ' '.repeat(readFileSync(record).length));
    utimesSync(record, day, day);
    expect(await all.ended()).toEqual([known]);
    // Now size and time differ, the record is read again, and as it can't be understood the copy
    // is no longer listed.
    writeFileSync(record, 'changed');
    expect(await all.ended()).toEqual([]);
  });

  test('take no record of another computer', async () => {
    const { order } = websiteOf({});
    const all = jobs();
    await all.start(order);
    await settled(all);
    const [record = ''] = left().filter((name) => name.endsWith('.json'));
    const text = readFileSync(join(root, record), 'utf8');
    // Only the device differs from what this computer has written, and that is enough to refuse
    // the record.
    writeFileSync(join(root, record), text.replace('laptop', 'other'));
    await expect(all.status(scope)).rejects.toThrow(
      'The saved copy belongs to another source or device.',
    );
  });
});
