/*
 * Runs theme placement on real folders in a temporary directory, with a source, a prepared website
 * and a live theme that must not get lost. Crashes are imitated in two ways: `admit` throws
 * partway, or the journal is set back to an earlier phase while the folders are moved to match.
 * The tests then call `place` again and look at which version stands where.
 */
import { execFileSync } from 'node:child_process';
import {
  appendFile,
  cp,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rename,
  rm,
  writeFile,
} from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  placeLocalThemeSource,
  placeMissingTheme,
  type ThemePlacement,
} from './theme-placement.ts';

/**
 * The path is resolved first because `place` refuses folders whose real path differs, and the
 * system's temporary folder may lie behind a link. The source needs its `Theme Name:` line to
 * count as a theme. The live theme has no `parts/header.html`, so `header` can be read only where
 * a copy of the source stands.
 */
async function started() {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'theme-')));
  const wordpress = join(folder, 'site/app/trellane-prepared');
  const source = join(folder, 'source');
  const destination = join(wordpress, 'wp-content/themes/harbor');
  const directory = join(folder, 'records/source-placement');
  await mkdir(join(source, 'parts'), { recursive: true });
  await writeFile(join(source, 'style.css'), '/*\nTheme Name: Harbor\n*/');
  await writeFile(join(source, 'parts/header.html'), 'one');
  const git = (...words: string[]) => execFileSync('git', words, { cwd: source, stdio: 'ignore' });
  git('init');
  git('add', '.');
  await mkdir(destination, { recursive: true });
  await writeFile(join(destination, 'style.css'), 'the live one');
  const place = (changes: Partial<ThemePlacement> = {}) =>
    placeLocalThemeSource({
      directory,
      wordpress,
      source,
      theme: 'harbor',
      signal: new AbortController().signal,
      admit: async () => {},
      ...changes,
    });
  const header = (root = destination) => readFile(join(root, 'parts/header.html'), 'utf8');
  return { folder, wordpress, source, destination, directory, place, header };
}

test('a theme is placed beside its source, and anew when the source has changed', async () => {
  const { source, destination, directory, place, header } = await started();
  const answer = { path: destination, preserved: source };
  expect(await place()).toEqual(answer);
  // Somebody has looked at it in the Finder.
  await writeFile(join(destination, 'parts/.DS_Store'), 'view');
  expect(await place()).toEqual(answer);
  expect(await readdir(directory)).toEqual(['placement.json', 'previous-theme']);
  expect(await readFile(join(directory, 'previous-theme/style.css'), 'utf8')).toBe('the live one');

  // The first `previous-theme` keeps the live theme, so the version with 'one' goes to a folder
  // with a longer name.
  await writeFile(join(source, 'parts/header.html'), 'two');
  expect(await place()).toEqual(answer);
  expect(await header()).toBe('two');
  const former = (await readdir(directory)).find((name) => name.startsWith('previous-theme-'));
  expect(await header(join(directory, former ?? ''))).toBe('one');

  // This time the placed copy is changed and not the source. Its fingerprint no longer fits the
  // journal, so it must not be replaced.
  await appendFile(join(destination, 'parts/header.html'), 'mine');
  await expect(place()).rejects.toThrow('The placed source was edited; it was preserved.');
  expect(await header()).toBe('twomine');
});

test('a theme that is gone from the website is placed again, by its setup as by the next start', async () => {
  const { destination, directory, wordpress, place, header } = await started();
  const leave = { signal: new AbortController().signal, admit: async () => {} };
  const again = () => placeMissingTheme({ directory, wordpress, ...leave });
  // Without a journal there is nothing to place again, and the live theme stays.
  await again();
  expect(await readFile(join(destination, 'style.css'), 'utf8')).toBe('the live one');
  await place();
  await rm(destination, { recursive: true });
  // The journal says 'placed' but the folder is gone, so a new placement starts. The former theme
  // is not put back in that case.
  expect((await place()).path).toBe(destination);
  await rm(destination, { recursive: true });
  await again();
  expect(await header()).toBe('one');
});

test('a placement goes on after a crash at each of its steps', async () => {
  const { wordpress, destination, directory, source, place, header } = await started();
  // The right to go on is asked for before each step, so losing it there leaves what a crash would.
  for (let steps = 1; ; steps++) {
    // With `steps` at 1, the first request is granted and the second one throws. Each round
    // continues from the journal that the round before has left, until one gets through; the limit
    // of 10 keeps a placement that never finishes from looping forever.
    let left = steps;
    const admit = async () => {
      if (!left--) throw new Error('Gone.');
    };
    if (await place({ admit }).then(Boolean, () => false)) break;
    expect(steps).toBeLessThan(10);
  }
  expect(await header()).toBe('one');

  // Between a move and its entry in the journal.
  const file = join(directory, 'placement.json');
  const journal = JSON.parse(await readFile(file, 'utf8'));
  const back = (phase: string) => writeFile(file, JSON.stringify({ ...journal, phase }));
  // The theme has been moved in but the journal still says 'preserved'. The candidate is gone and
  // the destination has the right fingerprint, so this counts as placed.
  await back('preserved');
  expect((await place()).path).toBe(destination);
  // Here the live theme already lies in `previous-theme` while the journal says 'copied'. The
  // destination is empty, so nothing is moved away a second time.
  await rename(destination, journal.candidate);
  await back('copied');
  expect((await place()).path).toBe(destination);
  await rename(destination, journal.candidate);
  // A candidate without `parts` is like a copy that broke off. It doesn't match the fingerprint,
  // so the placement starts over with a new journal.
  await rm(join(journal.candidate, 'parts'), { recursive: true });
  await back('copying');
  await place();
  expect(await header()).toBe('one');
  expect(await readdir(join(wordpress, '..'))).toHaveLength(2);
  // Now a candidate and a theme at the destination both exist, which no single interrupted move
  // explains, so it is refused.
  await cp(source, journal.candidate, { recursive: true, force: true });
  await back('preserved');
  await expect(place()).rejects.toThrow('The theme destination changed;');
});

test('a theme whose name was typed wrong is placed under the right one, also after a crash', async () => {
  const { wordpress, source, directory, place, header, destination } = await started();
  const wrong = join(wordpress, 'wp-content/themes/harbr');
  expect((await place({ theme: 'harbr' })).path).toBe(wrong);
  expect((await place()).path).toBe(destination);
  expect([await header(wrong), await header()]).toEqual(['one', 'one']);

  // The theme was taken away, and then another source was bound.
  const file = join(directory, 'placement.json');
  // Sets up a crash after the live theme was moved away and before the new one came in.
  const journal = JSON.parse(await readFile(file, 'utf8'));
  await writeFile(file, JSON.stringify({ ...journal, phase: 'preserved' }));
  await rename(destination, journal.candidate);
  const other = `${source}-2`;
  await cp(source, other, { recursive: true });
  await writeFile(join(other, 'parts/header.html'), 'two');
  // The journal is for `harbor`, so it is outdated. The live theme first goes back to `harbor`,
  // which frees `previous-theme` for the version with 'one' that stood under `harbr`.
  await place({ theme: 'harbr', source: other });
  expect(await readFile(join(destination, 'style.css'), 'utf8')).toBe('the live one');
  expect([await header(wrong), await header(`${directory}/previous-theme`)]).toEqual([
    'two',
    'one',
  ]);
  expect((await place({ source: other })).path).toBe(destination);
});

test.each(['harbor.v.1.2', 'Harbor Bakery'])(
  'a theme is placed under the name that its folder has on the live website: %s',
  async (theme) => {
    const { wordpress, place, header } = await started();
    const placed = join(wordpress, 'wp-content/themes', theme);
    // The second round reads the journal back, so a name with dots or a space has to pass there
    // too.
    for (const _ of ['first', 'again']) expect((await place({ theme })).path).toBe(placed);
    expect(await header(placed)).toBe('one');
  },
);

// The changes are functions because the folders exist only once `started` has run. The nested
// source need not exist, as that check looks at paths alone; `parts` is refused because it has no
// `style.css`.
test.for<[string, (made: Awaited<ReturnType<typeof started>>) => Partial<ThemePlacement>]>([
  ['Choose an exact theme folder name.', () => ({ theme: '../harbor' })],
  ['Choose an exact theme folder name.', () => ({ theme: '..' })],
  [
    'Source and destination must be separate folders.',
    ({ destination }) => ({ source: join(destination, 'source') }),
  ],
  ['This source is not a theme repository.', ({ source }) => ({ source: join(source, 'parts') })],
])('a theme is refused: %s', async ([sentence, changes]) => {
  const made = await started();
  await expect(made.place(changes(made))).rejects.toThrow(sentence);
  expect(await readFile(join(made.destination, 'style.css'), 'utf8')).toBe('the live one');
});

test('a theme is placed once at a time, and one that is in place already stays', async () => {
  const { place, destination } = await started();
  // The first call notes its destination before it waits for anything, so it is the second one
  // that is refused.
  const both = await Promise.allSettled([place(), place()]);
  expect(both.map(({ status }) => status)).toEqual(['fulfilled', 'rejected']);
  // This works only after a placement: the live `style.css` has no `Theme Name:` and would be
  // refused as a source.
  expect(await place({ source: destination })).toEqual({
    path: destination,
    preserved: destination,
  });
});
