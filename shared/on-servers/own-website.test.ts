import { execFileSync } from 'node:child_process';
import {
  lchownSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { LINK_COMMANDS, linksIn, OWN_WEBSITE } from '../server-lists.ts';

/** What is "copied" stands in backups, but whoever works on the website may neither read nor replace it. */
type Whose = 'own' | 'copied' | 'another';

interface Place {
  /** Beside the website's own, in the home of its account. */
  files: string[];
  /** In the website's folder, and where that leads if it is a link. */
  at: string;
  to?: string;
  /** The website's folder, and its settings where they lie elsewhere. */
  own?: string;
  settings?: string;
  /** The folder of its WordPress, as its first page names it. */
  core?: string;
}
const wordPress = (folder: string) => [`${folder}/wp-load.php`, `${folder}/wp-config.php`];
const LIVE = { at: 'uploads', to: '../live/uploads' };

const CASES: [Whose, string, Place][] = [
  ['own', 'no WordPress', { files: ['site/a/b.php'], at: 'a' }],
  ['own', 'a WordPress without settings', { files: ['site/new/wp/wp-load.php'], at: 'new/wp' }],
  ['another', 'a WordPress with settings', { files: wordPress('site/shop'), at: 'shop' }],
  ['another', 'quotes', { files: wordPress(`site/Ann's "$(shop)"`), at: `Ann's "$(shop)"` }],
  // What can't be listed line by line is rather copied than lost.
  ['copied', 'a line break', { files: wordPress('site/w\n'), at: 'w\n' }],
  ['copied', 'settings alone', { files: ['site/old/wp-config.php'], at: 'old' }],
  [
    'another',
    'contents beside a WordPress, below their settings',
    { files: ['site/b/wp-config.php', 'site/b/wp/wp-load.php', 'site/b/app/a.jpg'], at: 'b/app' },
  ],
  [
    'own',
    'the WordPress that it runs from',
    { files: wordPress('site/core'), at: 'core', settings: 'site/core/wp-config.php' },
  ],
  [
    'own',
    'the same beside an older one, past which WP-CLI is led',
    {
      files: [...wordPress('site'), 'site/wp-cli.yml', ...wordPress('site/core')],
      ...{ at: 'core', settings: 'site/core/wp-config.php' },
    },
  ],
  [
    'own',
    'the same while WP-CLI does not answer',
    { files: wordPress('site/core'), at: 'core', settings: '', core: '/core' },
  ],
  ['another', 'a link to a WordPress', { files: wordPress('shop'), at: 'shop', to: '../shop' }],
  [
    'another',
    'a link to one below its settings',
    { files: ['shop/wp-config.php', 'shop/wp/wp-load.php'], at: 'shop', to: '../shop' },
  ],
  // As staging websites have the pictures of the live one.
  ['copied', 'pictures', { files: [...wordPress('live'), 'live/uploads/a.jpg'], ...LIVE }],
  [
    'copied',
    'pictures of one whose settings lie in the home',
    { files: ['wp-config.php', 'live/wp-load.php', 'live/uploads/a.jpg'], ...LIVE },
  ],
  [
    'own',
    'pictures beside that one',
    { files: ['wp-config.php', 'live/wp-load.php', 'a/a.jpg'], at: 'uploads', to: '../a' },
  ],
  [
    'own',
    'pictures beside shared settings',
    { files: ['all/wp-config.php', 'all/a/a.jpg'], at: 'uploads', to: '../all/a' },
  ],
  [
    'own',
    'its contents beside its WordPress, within another website',
    {
      files: [...wordPress('live'), 'live/b/wp-config.php', 'live/b/app/a.jpg'],
      ...{ at: 'app', to: '../app', own: 'live/b/wp', settings: 'live/b/wp-config.php' },
    },
  ],
];

test.skipIf(process.platform === 'win32').each(CASES)(
  'backups, readers and restores agree on whose a place is: %s, %s',
  (whose, _, { files, at, to, own = 'site', settings = `${own}/wp-config.php`, core = '' }) => {
    const home = realpathSync(mkdtempSync(join(tmpdir(), 'account-')));
    const website = join(home, own);
    const itsOwn = settings === `${own}/wp-config.php` ? wordPress(own) : [`${own}/wp-load.php`];
    for (const file of [...files, ...itsOwn]) {
      mkdirSync(dirname(join(home, file)), { recursive: true });
      writeFileSync(join(home, file), file.endsWith('.yml') ? 'path: core' : '<?php');
    }
    const comment = '// Like /shop/wp-blog-header.php';
    const page = `<?php ${comment}\nrequire __DIR__ . '${core}/wp-blog-header.php';`;
    writeFileSync(join(website, 'index.php'), page);
    if (to) symlinkSync(to, join(website, at));
    const run = (commands: string, ...places: string[]) =>
      execFileSync('sh', ['-c', `wp() { echo "$SETTINGS"; }\n${commands}`, 'sh', ...places], {
        cwd: website,
        encoding: 'utf8',
        env: { ...process.env, HOME: home, SETTINGS: settings && join(home, settings) },
      });

    const { others = [], leftOut = [] } = linksIn(run(LINK_COMMANDS)) ?? {};
    const isHeld = ![...others, ...leftOut.map(({ path }) => path)].some(
      (path) => path === at || at.startsWith(`${path}/`),
    );
    const isOther = run(
      `${OWN_WEBSITE}\n! in_another "$1" || echo yes`,
      realpathSync(join(website, at)),
    );
    expect(isHeld ? (isOther ? 'copied' : 'own') : isOther && 'another').toBe(whose);
  },
);

test.skipIf(process.platform === 'win32')(
  'a link whose name no list can hold is not taken for what has the first part of it',
  () => {
    const home = realpathSync(mkdtempSync(join(tmpdir(), 'account-')));
    for (const folder of ['site/cakes', 'shared'])
      mkdirSync(join(home, folder), { recursive: true });
    for (const name of ['bread', 'cakes\told', 'cakes\nnew'])
      symlinkSync('../shared', join(home, 'site', name));
    const options = { cwd: join(home, 'site'), env: { ...process.env, HOME: home } };
    const said = execFileSync('sh', ['-c', `wp() { :; }\n${LINK_COMMANDS}`], options).toString();
    expect(linksIn(said)?.linked).toEqual([{ path: 'bread', place: join(home, 'shared') }]);
  },
);

test.runIf(process.getuid?.() === 0)(
  'a client’s link to what root has in its home brings nothing of that along',
  () => {
    const home = realpathSync(mkdtempSync(join(tmpdir(), 'root-')));
    for (const folder of ['site', 'keys']) mkdirSync(join(home, folder));
    for (const name of ['own', 'laid']) symlinkSync('../keys', join(home, 'site', name));
    lchownSync(join(home, 'site/laid'), 65534, 65534);
    const options = { cwd: join(home, 'site'), env: { ...process.env, HOME: home } };
    const said = execFileSync('sh', ['-c', `wp() { :; }\n${LINK_COMMANDS}`], options).toString();
    expect(linksIn(said)?.linked).toEqual([{ path: 'own', place: join(home, 'keys') }]);
  },
);
