/*
 * Runs a real WordPress website and checks two ways of copying it. The first suite asks the cloud
 * service for an export and lets the backup code turn it into a backup; the second runs the shell
 * commands written in a skill's documents and compares the local folder with a list of the source.
 * Both share the one `website` that `beforeAll` starts, and change its files and settings in
 * place. A test that alters wp-config.php therefore writes it back at its end, and the tests
 * depend on running one after another.
 */
import { execFile, spawnSync } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { afterAll, beforeAll, beforeEach, describe, expect, test } from 'vitest';
import { cloudCopySource } from '../main/copies/backups/cloud-source.ts';
import { createCopyRequest, verifyForTask } from '../main/copies/backups/index.ts';
import { stagedTree } from '../main/setup/clones/folders.ts';
import { compareInventory } from '../main/setup/clones/inventory.ts';
import { listedTables } from '../main/setup/clones/source-lists.ts';
import { signedInAt } from '../main/test-session.ts';
import {
  COPY_CHUNK,
  copyRequests,
  copySource,
  filled,
  websiteRequests,
} from '../shared/cloud/index.ts';
import { commandsOf, withValues } from './support/document-commands.ts';
import {
  done,
  hasRealWebsite,
  type RealWebsite,
  startRealWebsite,
} from './support/real-website.ts';
import { startBackups } from './support/website-backups.ts';
import { environmentOf } from './support/website-server.ts';

/**
 * Handed to the website's service as its place for exports, so that tests can read here which of
 * them still exist.
 */
const exportFolder = mkdtempSync(join(tmpdir(), 'exports-'));
/**
 * Stays undefined where no real website can run, hence the `?.` on closing.
 */
let website: RealWebsite;
beforeAll(async () => {
  if (!hasRealWebsite) return;
  website = await startRealWebsite({ exportFolder });
  // Half of WordPress is small files for the browser. The rest has enough of every kind, and is there sooner.
  for (const name of readdirSync(website.siteFolder, { recursive: true, encoding: 'utf8' })) {
    const file = join(website.siteFolder, name);
    // The names were collected before the loop, so deleting does not disturb it. Scripts and
    // styles of COPY_CHUNK or more stay.
    if (/\.(js|css)$/.test(name) && statSync(file).size < COPY_CHUNK) rmSync(file);
  }
  // As many hosts have it.
  const uploads = join(website.siteFolder, 'wp-content/uploads');
  // A link cannot take a name that exists, so the real folder goes first.
  rmSync(uploads, { recursive: true, force: true });
  mkdirSync(join(website.server.home, 'shared/uploads'), { recursive: true });
  // A relative target counts from the folder that holds the link: from wp-content, three steps up
  // reach the home folder, because the website lies two levels below it.
  symlinkSync('../../../shared/uploads', uploads);
  // Written through the link, so it lands in shared/uploads and would fail here if the link led
  // nowhere.
  writeFileSync(join(uploads, 'bread.jpg'), 'a picture');
  // Else it makes the folder of the month there whenever it wakes up.
  await done(website.run('wp option update uploads_use_yearmonth_folders 0'));
});
afterAll(() => website?.close());

describe.skipIf(!hasRealWebsite)('a website’s export', () => {
  let ids: { org: string; site: string };
  // Read in a hook, because `website` is not set yet when the body of `describe` runs.
  beforeAll(() => {
    ids = { org: website.site.workspace_id, site: website.site.id };
  });

  // Nothing aborts this one; it only fills the parameter.
  const { signal } = new AbortController();
  // Opens an export without the backup code around it: it reads the source, then builds and opens
  // the copy with it. A new id makes each call an export of its own; the last test passes a used
  // id on purpose.
  async function openExport(operationId: string = randomUUID()) {
    const { person, cloud } = website;
    const request = createCopyRequest(0);
    const { session } = signedInAt(cloud.origin, person.cookie);
    const send = ({ method, path, body }: ReturnType<typeof filled>) =>
      request(session, path, method, body, signal);
    const current = async () => copySource.parse(await send(filled(copyRequests.source, ids)));
    const source = await current();
    const open = cloudCopySource({
      transport: {
        current,
        // Requests carry the binding of the source read at the start, not of a later one.
        rpc: (request) =>
          send(
            filled(copyRequests.operate, {
              ...ids,
              operation: operationId,
              body: { binding: source.binding, request },
            }),
          ),
      },
      source,
      operationId,
      resume: false,
      pollInterval: 50,
    });
    return { operationId, source, snapshot: await open(undefined, randomUUID(), signal) };
  }

  /** The restore check has tests of its own. */
  function checkedBackups(root?: string) {
    // One entry for each database check, an empty string for a failed one, so a test sees both the
    // number and the results.
    const checked: string[] = [];
    // Passing the root of an earlier call opens the same backups again.
    const started = startBackups(website, {
      ...(root && { root }),
      spacing: 0,
      async verifyDatabase(file, _runtime, _signal, _use, tables = []) {
        const text = readFileSync(file, 'utf8');
        // A plain WordPress has twelve tables, so eleven are too few. The count also matters
        // because `every` is true for an empty list.
        const isWhole = tables.length > 11 && tables.every((name) => text.includes(`\`${name}\``));
        checked.push(isWhole ? 'restored' : '');
        return checked.at(-1) ?? '';
      },
    });
    return { ...started, checked };
  }
  // A function, since `ids` is filled only when the hook has run.
  const place = () => ({ orgId: ids.org, siteId: ids.site });

  test('becomes a proven backup of all files and the database before an Action', async () => {
    const { siteFolder } = website;
    // A folder without files and a link that leads out of the website are easily lost in a copy.
    mkdirSync(join(siteFolder, 'wp-content/empty'));
    symlinkSync('/etc/hostname', join(siteFolder, 'wp-content/link'));
    // Many computers would take the first for "index.php".
    const leftOut = ['Index.php', 'wp-content/pipe'];
    // A named pipe has no content to save, and reading it could wait forever.
    await done(website.run('touch Index.php; mkfifo wp-content/pipe'));
    const { backups, checked, root } = checkedBackups();
    const {
      backupDirectory: backup,
      links,
      gaps,
    } = await verifyForTask(backups, {
      ...place(),
      attempt: 'first',
      signal,
      onProgress: async () => {},
    });
    const link = { path: 'wp-content/link', place: '/etc/hostname' };
    // The exact list also shows that the uploads link is not reported: its content is copied as a
    // real folder instead.
    expect(links).toEqual([{ ...link, isInside: false }]);
    expect(gaps).toContainEqual(expect.stringMatching(/leaves out .*Index\.php/));
    // Of the copy, and of the backup beside it.
    expect(checked).toEqual(['restored', 'restored']);
    // Lists folders as well as files, so the empty folder counts. Links are dropped, and with them
    // the uploads on the website's side.
    const filesIn = (folder: string) =>
      readdirSync(folder, { recursive: true, withFileTypes: true })
        .filter((entry) => !entry.isSymbolicLink())
        .map(({ parentPath, name }) => relative(folder, join(parentPath, name)))
        .sort();
    const files = filesIn(siteFolder).filter((name) => !leftOut.includes(name));
    const uploads = 'wp-content/uploads';
    // Adds what `filesIn` dropped with the link: the uploads folder itself and what lies behind
    // it, under the names they have in the backup.
    const pictures = [
      uploads,
      ...filesIn(join(siteFolder, uploads)).map((name) => join(uploads, name)),
    ];
    // Otherwise two empty uploads folders would pass as equal.
    expect(pictures).toContain(join(uploads, 'bread.jpg'));
    expect(filesIn(join(backup, 'website'))).toEqual([...files, ...pictures].sort());
    // Equal names say nothing about content, so the PHP files are compared byte for byte.
    for (const file of files.filter((name) => name.endsWith('.php')))
      if (!readFileSync(join(siteFolder, file)).equals(readFileSync(join(backup, 'website', file))))
        throw new Error(`${file} has another content.`);
    // The service keeps an export no longer than until the copy is saved.
    await expect.poll(() => readdirSync(exportFolder)).toEqual([]);
    await backups.stop();
    // The website's setup has a copy of its own.
    const again = checkedBackups(root).backups;
    const view = await again.handle({ ...place(), action: 'status' }, { kind: 'setup' });
    expect(view).toMatchObject({ job: null, ready: false });
    // A local website that was begun with another copy still finds that one.
    const [, jobId = ''] = /backup-(.+)$/.exec(backup) ?? [];
    // The job's id is what follows "backup-" in the folder's path: from "backup-ab12" it would be
    // "ab12".
    const earlier = (job: string) => again.earlierReceipt(place(), job);
    expect((await earlier(jobId))?.backupDirectory).toBe(backup);
    expect(await earlier(randomUUID())).toBeUndefined();
    const wayBack = (folder: string, deviceId = 'this computer') =>
      again.wayBack({ siteId: ids.site, folder, deviceId });
    // An existing folder is "here". A missing one is "gone" if this computer made it, and
    // "elsewhere" if the id belongs to another device.
    expect(await wayBack(backup)).toBe('here');
    expect(await again.foldersOf(place())).toEqual([dirname(backup)]);
    // The added separator makes the match end at a folder's border, not within a longer name.
    expect(backup).toContain(join((await again.folder()) ?? '', '/'));
    expect(await wayBack(`${backup}-older`)).toBe('gone');
    expect(await wayBack(`${backup}-older`, 'another computer')).toBe('elsewhere');
    const newComputer = checkedBackups().backups;
    expect(await newComputer.withoutRoom([place().siteId])).toEqual([]);
    // Somebody has tidied up by hand.
    renameSync(backup, `${backup}.away`);
    // The answer follows the disk, not the record of the backup, which has not changed.
    expect(await wayBack(backup)).toBe('gone');
  });

  test('that is refused leaves no command on the website’s server', async () => {
    const tar = join(website.server.programs, 'tar');
    // Puts a line of text before the archive. `exec` then replaces the shell with the real tar, so
    // the process bears the name that is looked for below.
    writeFileSync(tar, '#!/bin/sh\necho broken; exec /bin/tar "$@"', { mode: 0o755 });
    // More than fits between the two.
    writeFileSync(join(website.siteFolder, 'wp-content/large.bin'), Buffer.alloc(32 * 1024 ** 2));
    // With 32 MiB (33,554,432 bytes) still to send, a tar that nobody ended would hang on its full
    // pipe and be found.
    await expect(openExport()).rejects.toThrow('sends something else with the website’s files');
    // Finds processes by working folder and name in /proc, which Linux has. The name there ends
    // with a line break.
    const running = () =>
      readdirSync('/proc').filter((id) => {
        // /proc also holds entries that are no processes, and a process can end between the
        // listing and the reading. Both count as not running.
        try {
          const folder = readlinkSync(`/proc/${id}/cwd`);
          return (
            folder === website.siteFolder && readFileSync(`/proc/${id}/comm`, 'utf8') === 'tar\n'
          );
        } catch {
          return false;
        }
      });
    await expect.poll(running).toEqual([]);
    // Left in place, it would spoil the exports of the tests that follow.
    rmSync(tar);
    rmSync(join(website.siteFolder, 'wp-content/large.bin'));
  });

  test.each(['STDOUT', 'STDERR'])(
    'ends for good when the website prints without end to %s',
    async (to) => {
      const settings = join(website.siteFolder, 'wp-config.php');
      const own = readFileSync(settings, 'utf8');
      // Limited to PHP on the command line, so web pages still answer. One write is 9999 times 8
      // bytes, 79,992 in all.
      const endless = `if (PHP_SAPI === 'cli') while (true) fwrite(${to}, str_repeat("warning\\n", 9999));`;
      writeFileSync(settings, own.replace('<?php', `<?php ${endless}`));
      // Begun again by itself, it would never end.
      const task = { ...place(), attempt: to, signal, onProgress: async () => {} };
      await expect(verifyForTask(checkedBackups().backups, task)).rejects.toThrow(
        'harborbakery.example prints more messages',
      );
      // The other stream's case and the later tests need a website that answers.
      writeFileSync(settings, own);
    },
  );

  test('ends with the access to the website, and nothing of it is kept', async () => {
    const { operationId } = await openExport();
    // Proves that there was something to remove; without it the empty folder below would say
    // little.
    expect(readdirSync(exportFolder)).toContain(operationId);
    const { person } = website;
    // Changing the access raises the revision by one, so restoring has to name 2. This counts on
    // no earlier test having changed it.
    await person.ask(websiteRequests.disable, { ...ids, body: { expectedRevision: 1 } });
    await expect.poll(() => readdirSync(exportFolder)).toEqual([]);
    await expect(openExport()).rejects.toThrow('(HTTP 409). Existing copies were preserved.');
    // With the access back, the refusal below can only come from the used id.
    await person.ask(websiteRequests.restore, { ...ids, body: { expectedRevision: 2 } });
    // What is over is never made anew under its id: a copy would mix two states of the website.
    await expect(openExport(operationId)).rejects.toThrow('Begin a new copy.');
  });
});

const SKILL = 'system-skills/brightfen-clone-website-to-local';
/**
 * The commands get their names by their order in the document, so a command added or moved there
 * must be added or moved here too.
 */
const [
  links = '',
  rsync = '',
  tar = '',
  places = '',
  begin = '',
  look = '',
  list = '',
  database = '',
] = commandsOf(`${SKILL}/transfer.md`);
const [sweep = ''] = commandsOf(`${SKILL}/verify.md`);
/**
 * `error` is set when the program could not be started, whatever its exit code would be.
 */
const hasRsync = !spawnSync('rsync', ['--version']).error;

describe.skipIf(!hasRealWebsite || !hasRsync)('the commands that clone a website', () => {
  let folder: string;
  let destination: string;
  beforeEach(() => {
    // The spaces here and in "Application Support" make a command fail that forgets to quote a
    // path.
    folder = mkdtempSync(join(tmpdir(), 'working folder '));
    mkdirSync(join(folder, '.trellane'));
    copyFileSync(website.relay.config, join(folder, '.trellane/ssh-config'));
    destination = join(folder, 'Application Support');
    for (const name of ['website', 'transfer'])
      mkdirSync(join(destination, name), { recursive: true });
  });

  /** As an agent's tool runs them: it returns with the command, whatever that has begun. */
  const run = (commands: string) =>
    new Promise<{ code: number; output: string }>((done) => {
      const env = environmentOf(website.relay.config);
      // The quotes are part of the value, since the path contains a space.
      const set = withValues(commands, { destination: `"${destination}"` });
      // Resolves on failure too, so tests can check the code. The callback waits until the output
      // is closed: a background download that kept it open would hold up the whole command.
      execFile('bash', ['-c', set], { cwd: folder, env }, (error, output, errors) =>
        done({ code: Number(error?.code ?? 0), output: `${output}${errors}`.trim() }),
      );
    });
  // Compares the local files with the inventory, so the command that writes the list has to run
  // first.
  async function differences() {
    const place = join(destination, 'website');
    const { signal } = new AbortController();
    const tree = await stagedTree(place, signal);
    const inventory = join(destination, 'source-inventory.tsv');
    const { totals, hashed } = await compareInventory(inventory, place, tree, signal);
    return { ...totals, hashed };
  }
  const nothing = { missing: 0, different: 0, extra: 0, hashed: true };

  test('bring every file over in the background, and a list by which the app proves it', async () => {
    // Spaces, both kinds of quotes, a dollar sign and Cyrillic letters: each can break a shell
    // command or a list of names.
    const odd = join(website.siteFolder, 'wp-content/its "own" $name, і ще.txt');
    writeFileSync(odd, 'odd');
    expect(await run(links)).toEqual({ code: 0, output: 'The links are listed.' });
    expect(await run(begin)).toEqual({ code: 0, output: '' });
    // Keeps the first word of each answer, as "ended" from "ended with 0", so that a passing
    // "interrupted" is noticed as well.
    const states = new Set<string>();
    const ended = async () => {
      const { output } = await run(look);
      states.add(output.split(' ')[0] ?? '');
      return output;
    };
    await expect.poll(ended, { interval: 500 }).toBe('ended with 0');
    expect([...states]).not.toContain('interrupted');
    expect(await run(places)).toEqual({ code: 0, output: 'All of WordPress is here.' });
    expect(await run(list)).toEqual({ code: 0, output: 'The list is complete.' });
    expect(await differences()).toEqual(nothing);
    const uploads = join(destination, 'website/wp-content/uploads');
    expect(readFileSync(join(uploads, 'bread.jpg'), 'utf8')).toBe('a picture');

    // Cut off in the middle of a file, which has its size already.
    const cut = join(destination, 'website/wp-login.php');
    const size = readFileSync(cut).length;
    // Cutting to 100 bytes and stretching again fills the rest with zeros: the size is right, the
    // content is not.
    truncateSync(cut, 100);
    truncateSync(cut, size);
    expect(await differences()).toMatchObject({ different: 1 });
    // rsync normally goes by size and time; `--checksum` makes it compare the content.
    const again = rsync.replace('--partial', '--partial --checksum');
    expect(await run(again)).toEqual({ code: 0, output: '' });
    expect(await differences()).toEqual(nothing);

    // Two similar names: rsync's temporary files end in a dot and six characters, like "Ab3dE9",
    // while "backup1" has seven and belongs to the website. The sweep must tell them apart.
    const own = join(website.siteFolder, '.config.backup1');
    writeFileSync(own, 'a real file');
    const left = join(destination, 'website/.wp-login.php.Ab3dE9');
    for (const name of [left, join(destination, 'website/.config.backup1')])
      writeFileSync(name, '');
    expect(await run(sweep)).toEqual({ code: 0, output: '' });
    expect(existsSync(left)).toBe(false);
    expect(readdirSync(join(destination, 'website'))).toContain('.config.backup1');
    for (const file of [odd, own]) rmSync(file);

    // What is left of an attempt whose process is gone.
    const attempt = readFileSync(join(destination, 'transfer/download.attempt'), 'utf8').trim();
    // The attempt's folder records its end in "exit". Without that file and with its process gone,
    // it has no result to show.
    rmSync(join(attempt, 'exit'));
    expect((await run(look)).output).toBe('interrupted');
    // A worker of an earlier turn finds another connection.
    writeFileSync(join(folder, '.trellane/ssh-config'), '# of the next turn\n');
    rmSync(join(attempt, 'pid'));
    spawnSync('sh', [join(attempt, 'run.sh'), attempt, destination], { cwd: folder });
    // Neither "pid" nor "exit" has come back, so the late worker stopped without recording itself
    // or a result.
    expect(readdirSync(attempt).sort()).toEqual(['err', 'run.sh', 'ssh-config']);
  });

  test('bring files over in one stream where there is no rsync, and once more after it was cut off', async () => {
    const shared = join(website.server.home, 'shared');
    const place = join(website.siteFolder, 'wp-content/lone.txt');
    // Three cases behind links: a single file, a folder linked from within the linked uploads, and
    // inside that a folder with WordPress's own files, which is a website of its own and must stay
    // behind.
    writeFileSync(join(shared, 'lone.txt'), 'alone');
    mkdirSync(join(shared, 'older'));
    writeFileSync(join(shared, 'older/cake.jpg'), 'another');
    mkdirSync(join(shared, 'older/shop'));
    for (const name of ['wp-load.php', 'wp-config.php'])
      writeFileSync(join(shared, 'older/shop', name), 'of another website');
    symlinkSync(join(shared, 'lone.txt'), place);
    symlinkSync('../older', join(shared, 'uploads/older'));
    await run(links);
    await run(places);
    // The second tar meets the files of the first, and rsync those of both; the result must be the
    // same each time.
    for (const download of [tar, tar, rsync]) {
      expect(await run(download)).toEqual({ code: 0, output: '' });
      const content = join(destination, 'website/wp-content');
      expect(readFileSync(join(content, 'lone.txt'), 'utf8')).toBe('alone');
      expect(readdirSync(join(content, 'uploads'))).toEqual(
        expect.arrayContaining(['bread.jpg', 'older']),
      );
      // The exact list shows that "shop" was left out, while the picture beside it came along.
      expect(readdirSync(join(content, 'uploads/older'))).toEqual(['cake.jpg']);
    }
    expect(await run(list)).toEqual({ code: 0, output: 'The list is complete.' });
    expect(await differences()).toEqual(nothing);
    // Only the links go; without them the website no longer reaches what they led to.
    for (const name of [place, join(shared, 'uploads/older')]) rmSync(name);
  });

  test('bring the database over, and take no broken export for it', async () => {
    const file = join(destination, 'database.sql');
    const settings = join(website.siteFolder, 'wp-config.php');
    const whole = readFileSync(settings, 'utf8');
    // A wrong password makes the export fail before it has any data.
    writeFileSync(settings, whole.replace(/'DB_PASSWORD', '\w+'/, "'DB_PASSWORD', 'wrong'"));
    expect((await run(database)).output).toContain('Error establishing a database connection');
    // A file left by a failed export could later pass for the database.
    expect(existsSync(file)).toBe(false);
    // This server shows what PHP says, also of a constant that stands twice in the settings.
    writeFileSync(settings, whole.replace(/^define.*WP_DEBUG.*$/m, '$&\n$&'));
    expect(await run(database)).toEqual({ code: 0, output: 'The database is here.' });
    // Without the `m` flag, `^` is the start of the file, so a PHP message printed before the dump
    // would fail here.
    expect(readFileSync(file, 'utf8')).toMatch(/^\/\*[\s\S]*CREATE TABLE `wp_posts`/);
    writeFileSync(settings, whole);
    expect(await listedTables(destination)).toContain('wp_posts');
  });
});
