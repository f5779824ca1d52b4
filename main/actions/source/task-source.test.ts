/*
 * Checks the source folder of an Action and the person's working copy against real files in a
 * temporary folder. The first group lays out reviewed files, lets a test alter them and collects
 * the result. The second turns the same folder into a Git repository, joins changes into files
 * that may hold the person's own edits, and takes them out again. What it checks throughout is
 * that the person's lines survive both directions, whether they were there before the change or
 * were typed while it was shown.
 */
import { execFileSync } from 'node:child_process';
import {
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setImmediate as soon } from 'node:timers/promises';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { blobId } from '../../../shared/git/index.ts';
import {
  type Change,
  collectTaskSource,
  prepareTaskSource,
  showChange,
  showReviewed,
  takeOutUnwanted,
} from './index.ts';

const { signal } = new AbortController();
/**
 * The second file starts with a byte order mark, which has to survive the way out and back for the
 * file to count as unchanged.
 */
const reviewed = [
  { path: 'style.css', content: 'body {}\n' },
  { path: 'parts/header.php', content: '\ufeff<?php\n' },
];
let folder: string;
const put = async (path: string, content: string | Buffer) => {
  await mkdir(dirname(join(folder, path)), { recursive: true });
  await writeFile(join(folder, path), content);
};
beforeEach(() => {
  // The real path matters because the temporary folder may itself lie behind a link, and files
  // reached through a linked folder are left unwritten. A new folder for each test also meets the
  // rule that "source/" must not exist yet.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'source-')));
});

describe('a source folder of its own', () => {
  // Runs the alteration between laying out and collecting, so its effect is the only difference
  // from the reviewed files.
  const change = async (work: () => unknown) => {
    await prepareTaskSource(folder, reviewed);
    await work();
    return collectTaskSource(folder, reviewed);
  };

  test('gives back what is new or changed, and no more', async () => {
    // Exactly the most bytes a file may have, so it still passes; the table below refuses 256,001.
    const large = 'a'.repeat(256_000);
    const changes = await change(async () => {
      await put('source/parts/header.php', '\ufeff<?php echo 1;\n');
      await put('source/new.js', large);
    });
    expect(changes).toHaveLength(2);
    expect(changes).toContainEqual({
      path: 'parts/header.php',
      content: '\ufeff<?php echo 1;\n',
    });
  });

  // Each row makes one alteration that has to stop the collection. The counts include the two
  // reviewed files: 199 more make 201, one above the limit of 200. Eight files of 250,000
  // characters are each small enough, but together reach 2,000,000 before their paths and JSON
  // quoting are added. The two binary rows differ: 0xff is no valid UTF-8, while "a\0" decodes
  // well and is refused for its NUL.
  test.each<[string, () => unknown]>([
    ['Local preparation produced no source changes.', () => {}],
    ['Source deletion requires', () => rmSync(join(folder, 'source/style.css'))],
    ['Source directory was replaced.', () => rmSync(join(folder, 'source'), { recursive: true })],
    ['hidden or sensitive', () => put('source/.env', 'A=1')],
    ['hidden or sensitive', () => put('source/Secrets.txt', 'A=1')],
    ['Linked source files', () => symlinkSync('/etc/passwd', join(folder, 'source/users'))],
    ['exceeds the file limit', () => put('source/a.css', 'a'.repeat(256_001))],
    [
      'exceeds the file limit',
      () => Promise.all(Array.from({ length: 199 }, (_, number) => put(`source/${number}`, 'a'))),
    ],
    ['Binary source changes', () => put('source/a.css', Buffer.from([0x61, 0xff]))],
    ['Binary source changes', () => put('source/a.css', 'a\0')],
    [
      'exceed 2 MB',
      () =>
        Promise.all(
          Array.from({ length: 8 }, (_, number) => put(`source/${number}`, 'a'.repeat(250_000))),
        ),
    ],
  ])('refuses: %s', async (sentence, work) => {
    await expect(change(work)).rejects.toThrow(sentence);
  });

  test.each(['../away.php', '/etc/a', 'a//b', 'wp-config.php', 'a/.git/config', 'a\\b'])(
    'is never made with a file %s',
    async (path) => {
      await expect(prepareTaskSource(folder, [{ path, content: '' }])).rejects.toThrow(
        'Invalid source path.',
      );
    },
  );

  test('leaves out what the person’s own Git settings ignore, and what macOS leaves everywhere', async () => {
    const home = mkdtempSync(join(tmpdir(), 'home-'));
    await writeFile(
      join(home, '.gitconfig'),
      '[user]\n\tname = A\n[core]\n\texcludesFile = ~/mine\n',
    );
    await writeFile(join(home, 'mine'), '*.bak\n.idea/\n');
    // On POSIX systems homedir() follows HOME. The .gitconfig there is read last, so the file it
    // names replaces one named in the other Git configuration.
    vi.stubEnv('HOME', home);
    const changes = await change(async () => {
      await put('source/style.css', 'red');
      // These bytes are neither valid UTF-8 nor free of NUL, so collecting would throw if any of
      // the three files were read instead of skipped.
      for (const name of ['style.css.bak', '.idea/a.xml', 'parts/.DS_Store'])
        await put(`source/${name}`, Buffer.from([0, 0xff]));
    });
    expect(changes).toEqual([{ path: 'style.css', content: 'red' }]);
    vi.unstubAllEnvs();
  });

  test('keeps the line ends of the repository, which alone are no change', async () => {
    const files = [...reviewed, { path: 'menu.php', content: 'a\r\nb\r\n' }];
    await prepareTaskSource(folder, files);
    // Only the line ends differ here, so after conversion the text equals the reviewed one and the
    // file is missing from the result.
    await put('source/style.css', 'body {}\r\n');
    await put('source/parts/header.php', '\ufeff<?php\r\necho 1;\r\n');
    await put('source/menu.php', 'a\nc\n');
    const changes = await collectTaskSource(folder, files);
    expect(Object.fromEntries(changes.map(({ path, content }) => [path, content]))).toEqual({
      'parts/header.php': '\ufeff<?php\necho 1;\n',
      'menu.php': 'a\r\nc\r\n',
    });
  });

  test('may lie in a repository with more files than one Action may change', async () => {
    const many = Array.from({ length: 250 }, (_, number) => ({ path: `${number}`, content: 'a' }));
    await prepareTaskSource(folder, many);
    await put('source/7', 'b');
    const all = Number.POSITIVE_INFINITY;
    // Infinity lifts the limit on files read, so 250 files pass with one of them changed.
    expect(await collectTaskSource(folder, many, all)).toEqual([{ path: '7', content: 'b' }]);
    // The limit on changed files stays at 200 whatever is passed, so the 201st changed file
    // throws.
    for (const { path } of many) await put(`source/${path}`, 'b');
    await expect(collectTaskSource(folder, many, all)).rejects.toThrow('exceed');
  });
});

describe('the person’s working copy', () => {
  // Name and address are given with each call, so commits work on a machine where no Git identity
  // is set.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', ...args], {
      cwd: folder,
      encoding: 'utf8',
    }).trim();
  // Runs after the outer hook, which has just made the folder that this turns into a repository.
  beforeEach(() => void git('init', '-q', '-b', 'main'));
  // Answers undefined for a missing file, which lets the tables state absence as an expected
  // value.
  const read = (path: string) => readFile(join(folder, path), 'utf8').catch(() => undefined);
  const BEFORE = 'one\ntwo\nthree\nfour\nfive\n';
  // Two separate places differ from BEFORE, the second line and a new sixth one, so a test can
  // tell a change that was taken out whole from one taken out in part.
  const AFTER = 'one\nTWO\nthree\nfour\nfive\nsix\n';
  const change: Change = {
    'style.css': { before: BEFORE, after: AFTER },
    'parts/new.css': { before: null, after: 'new\n' },
  };

  // Each row gives the person's text before the change, then what the file holds while it is
  // shown. "later" is what somebody saves meanwhile, and "left" is what remains after removal;
  // without it the person's first text must come back. For "a part of it" the person already had
  // "TWO", so removal must take away "six" but leave "TWO": what was shown is recorded as starting
  // from their text and not from BEFORE.
  test.each<
    [
      string,
      string | undefined,
      { after?: string; shown: string | undefined; later?: string; left?: string },
    ]
  >([
    ['nothing of the person’s own', BEFORE, { shown: AFTER }],
    ['other line ends', BEFORE.replaceAll('\n', '\r\n'), { shown: AFTER.replaceAll('\n', '\r\n') }],
    ['a line elsewhere', BEFORE.replace('four', 'mine'), { shown: AFTER.replace('four', 'mine') }],
    ['a line at the same end', `${BEFORE}mine\n`, { shown: `${AFTER}mine\n` }],
    [
      'a rule at the same end, which ends alike',
      `${BEFORE}.mine {\n}\n`,
      { after: `${BEFORE}.new {\n}\n`, shown: `${BEFORE}.new {\n}\n.mine {\n}\n` },
    ],
    ['the same line', BEFORE.replace('two', 'mine'), { shown: BEFORE.replace('two', 'mine') }],
    ['the same change', AFTER, { shown: AFTER }],
    ['a part of it', BEFORE.replace('two', 'TWO'), { shown: AFTER }],
    ['the file put away', undefined, { shown: undefined }],
    [
      'a line that is typed while the change is shown',
      BEFORE,
      { shown: AFTER, later: AFTER.replace('four', 'mine'), left: BEFORE.replace('four', 'mine') },
    ],
    [
      'an editor that writes its old text back',
      BEFORE,
      { shown: AFTER, later: BEFORE.replace('four', 'mine'), left: BEFORE.replace('four', 'mine') },
    ],
    [
      'a word in the midst of the change',
      BEFORE,
      {
        shown: AFTER,
        later: AFTER.replace('TWO', 'TWO mine'),
        left: AFTER.replace('TWO', 'TWO mine'),
      },
    ],
  ])(
    'shows a change, and loses it again, beside %s',
    async (_, own, { after = AFTER, shown, later, left }) => {
      if (own !== undefined) await put('style.css', own);
      const wanted = { ...change, 'style.css': { before: BEFORE, after } };
      const first = await showChange(folder, {}, wanted);
      expect(await read('style.css')).toBe(shown);
      expect(await read('parts/new.css')).toBe('new\n');
      if (later !== undefined) await put('style.css', later);
      // The one row where somebody edited inside a changed line. That line can no longer be told
      // apart from the change, so removal keeps the file.
      const isMixed = later?.includes('TWO mine') === true;
      // A file is either shown or kept in these rows: where the person's text conflicts, the
      // change is not joined in and the path is reported.
      expect(first.kept).toEqual('style.css' in first.shown ? [] : ['style.css']);
      const files = ['style.css', 'parts/new.css'];
      // Both files are remembered with the change still in them, so that the second way of removal
      // below can start from the same state.
      const before = await Promise.all(files.map(read));
      const last = await showChange(folder, first.shown, {});
      expect(last.kept).toEqual(isMixed ? ['style.css'] : []);
      expect(await read('style.css')).toBe(left ?? own);
      // The "parts" folder must be gone too: removing its last file also removes the folder left
      // empty.
      expect(readdirSync(folder)).toEqual(['.git', ...(own === undefined ? [] : ['style.css'])]);

      // Declined later, it goes part by part.
      for (const [at, text] of before.entries())
        if (text !== undefined) await put(files[at] ?? '', text);
      // Where showChange gives up on the whole file, this takes out what it can: "six" goes, while
      // "TWO mine" stays and is named by its line, as "style.css:2".
      const unwanted = await takeOutUnwanted(folder, first.shown);
      expect(unwanted?.places.map(({ name }) => name)).toEqual(isMixed ? ['style.css:2'] : []);
      expect(await read('style.css')).toBe(isMixed ? later?.replace('six\n', '') : (left ?? own));
      expect(await read('parts/new.css')).toBeUndefined();
    },
  );

  test('what nobody wants any more stays where people have committed or stashed it, and is named', async () => {
    const commit = () => git('commit', '-qam', 'Mine');
    await put('style.css', BEFORE);
    await put('menu.css', BEFORE);
    git('add', '.');
    commit();
    const files = ['style.css', 'menu.css', 'parts/new.css'];
    const wanted = { ...change, 'menu.css': { before: BEFORE, after: AFTER } };
    const names = async () => {
      const left = await takeOutUnwanted(folder, wanted);
      return left?.places.map(({ name }) => name);
    };
    await showChange(folder, {}, wanted);
    // With "-u" the untracked parts/new.css is stashed as well. Git keeps untracked files in a
    // third parent of the stash, hence "stash@{0}^3" in the expected names.
    git('stash', '-u');
    git('checkout', '-qb', 'redesign');
    // Only style.css is shown and committed on this branch, so it is the one file expected under
    // "redesign".
    await showChange(folder, {}, { 'style.css': { before: BEFORE, after: AFTER } });
    commit();
    git('checkout', '-q', 'main');
    expect(await names()).toEqual([
      'redesign:style.css',
      'stash@{0}:style.css',
      'stash@{0}:menu.css',
      'stash@{0}^3:parts/new.css',
    ]);
    expect(await Promise.all(files.map(read))).toEqual([BEFORE, BEFORE, undefined]);
    git('stash', 'drop');
    git('checkout', '-q', 'redesign');
    // An uncommitted line on top of committed changes: the checked-out branch holds the change
    // itself, so the working files have to stay as they are and the branch is named instead.
    await put('style.css', `${AFTER}mine\n`);
    await put('parts/new.css', 'new\n');
    git('add', 'parts');
    git('commit', '-qm', 'New');
    expect(await names()).toEqual(['redesign:style.css', 'redesign:parts/new.css']);
    expect(await read('parts/new.css')).toBe('new\n');
    expect(await read('style.css')).toBe(`${AFTER}mine\n`);
    // GitHub has it, too: it came there by the person's own push.
    git('update-ref', 'refs/remotes/origin/redesign', 'HEAD');
    // Once the remote-tracking ref contains the commits, nothing is named any more, and the file
    // still isn't touched.
    expect(await names()).toEqual([]);
    expect(await read('style.css')).toBe(`${AFTER}mine\n`);

    // Git brings back what it has put away.
    git('checkout', '-q', '-f', 'main');
    // Git keeps this folder while a rebase is under way. In that state the answer is undefined,
    // not an empty list, and the shown change stays in place.
    await mkdir(join(folder, '.git/rebase-merge'));
    await showChange(folder, {}, wanted);
    expect(await names()).toBeUndefined();
    expect(await read('menu.css')).toBe(AFTER);
  });

  test('a second look shows what the change is by then', async () => {
    await put('style.css', BEFORE.replace('four', 'mine'));
    const { shown } = await showChange(folder, {}, change);
    // The line changed now stands directly above the person's "mine", so this also shows that
    // neighbouring lines don't count as a conflict.
    const after = BEFORE.replace('three', 'THREE');
    const next = { 'style.css': { before: BEFORE, after } };
    expect(await showChange(folder, shown, next)).toEqual({ shown: next, kept: [] });
    expect(await read('style.css')).toBe(after.replace('four', 'mine'));
    // The new change no longer has this file, so the one that the first look created is removed.
    expect(await read('parts/new.css')).toBeUndefined();
  });

  test('a file that was put away while an Action worked may come back with what it showed', async () => {
    await put('style.css', BEFORE);
    const { shown } = await showChange(folder, {}, change);
    rmSync(join(folder, 'style.css'));
    // The missing file is not created again. It is reported as kept, yet stays in what is shown,
    // and that record lets the later call clean the file when it returns.
    const last = await showChange(folder, shown, change);
    expect(last.kept).toEqual(['style.css']);
    await put('style.css', AFTER);
    await takeOutUnwanted(folder, last.shown);
    expect(await read('style.css')).toBe(BEFORE);
  });

  test('what another change stands on goes once that has gone', async () => {
    const last = AFTER.replace('TWO', 'TWO!');
    // A second change made on top of the first: it starts from AFTER and turns "TWO" into "TWO!".
    const above: Change = { 'style.css': { before: AFTER, after: last } };
    await put('style.css', last);
    const left = await takeOutUnwanted(folder, change, [above]);
    expect(left?.places).toEqual([]);
    // "six" goes at once, but "TWO!" belongs to the upper change and hides the lower one. The
    // lower part is handed back as "below", to be taken out once the upper change is gone.
    expect(await read('style.css')).toBe(BEFORE.replace('two', 'TWO!'));
    await showChange(folder, above, {});
    await takeOutUnwanted(folder, left?.below ?? {});
    expect(await read('style.css')).toBe(BEFORE);
  });

  test('nothing is lost that is saved while a change comes and goes', async () => {
    await put('style.css', BEFORE);
    const file = join(folder, 'style.css');
    const words: string[] = [];
    let isTyping = true;
    const typing = (async () => {
      for (; isTyping; await soon()) {
        // The full stop keeps the later search exact: "word 1." is not found within "word 10.".
        words.push(`word ${words.length}.`);
        // Reading and writing are synchronous with nothing awaited between them, so no step of
        // showChange can fall in the middle. The pause after each round lets saves land between
        // its steps instead.
        const text = readFileSync(file, 'utf8');
        writeFileSync(file, text.replace('four\n', `four\n${words.at(-1)}\n`));
      }
    })();
    for (let times = 0; times < 20; times++) {
      const { shown } = await showChange(folder, {}, change);
      await showChange(folder, shown, {});
    }
    isTyping = false;
    // Waits for the last save, or the text could be read before the final word is in it.
    await typing;
    const text = await read('style.css');
    expect(words.filter((word) => !text?.includes(word))).toEqual([]);
    // Shows that the typing really ran alongside the twenty rounds; with few words the check above
    // would prove little.
    expect(words.length).toBeGreaterThan(20);
  });

  test('nothing is written through a link, or over a file of the person’s own', async () => {
    const elsewhere = mkdtempSync(join(tmpdir(), 'elsewhere-'));
    await writeFile(join(elsewhere, 'style.css'), BEFORE);
    symlinkSync(elsewhere, join(folder, 'parts'));
    symlinkSync(join(elsewhere, 'style.css'), join(folder, 'style.css'));
    await put('new.css', 'mine');
    const more = { ...change, 'new.css': { before: null, after: 'new' } };
    const paths = ['style.css', 'parts/new.css', 'new.css'];
    // Three reasons lead to the same answer: style.css is a link, parts/new.css lies behind a
    // linked folder, and new.css already holds other text where the change expects no file. The
    // order follows the keys of the change.
    expect(await showChange(folder, {}, more)).toEqual({ shown: {}, kept: paths });
    expect(readdirSync(elsewhere)).toEqual(['style.css']);
    expect(await readFile(join(elsewhere, 'style.css'), 'utf8')).toBe(BEFORE);
    expect(await read('new.css')).toBe('mine');
  });

  test('follows what is in review, and leaves the person’s own work alone', async () => {
    const shown = ['a.css', 'b.css', 'c.css', 'parts/new.css', 'declined.css', 'd.css'] as const;
    for (const path of shown.slice(0, 3)) await put(path, 'live');
    await put('d.css', 'one\ntwo\n');
    git('add', '.');
    git('commit', '-q', '-m', 'First');
    await put('b.css', 'mine');
    await put('c.css', 'declined');
    await put('d.css', 'one\r\ntwo\r\n');
    await put('declined.css', 'declined');
    // Matching is by Git blob id: a file whose content has one of these ids counts as an Action's
    // earlier work and may be replaced or removed.
    const declined = [blobId(Buffer.from('declined'))];
    const files = [
      ...shown.slice(0, 4).map((path) => ({ path, content: `${path} in review` })),
      { path: 'd.css', content: 'one\nTWO\n' },
    ];
    const former = { 'c.css': declined, 'declined.css': declined };
    await showReviewed(folder, git('rev-parse', 'HEAD'), { files, former }, signal);
    // In order: untouched, so updated; the person's own, so left; an earlier Action's text, so
    // replaced; not there before, so added; declined and not in review, so removed; different in
    // line ends alone, so updated with those line ends kept.
    expect(await Promise.all(shown.map(read))).toEqual([
      'a.css in review',
      'mine',
      'c.css in review',
      'parts/new.css in review',
      undefined,
      'one\r\nTWO\r\n',
    ]);
  });
});
