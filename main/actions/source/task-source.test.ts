import { execFileSync } from 'node:child_process';
import {
  appendFileSync,
  linkSync,
  mkdtempSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
} from 'node:fs';
import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { blobId } from '../../../shared/git/index.ts';
import {
  collectBoundTaskSource,
  collectTaskSource,
  prepareBoundTaskSource,
  prepareTaskSource,
  putBackBoundTaskSource,
  showReviewed,
} from './index.ts';

const LOGO = Buffer.from([0xff, 0, 1]);
const { signal } = new AbortController();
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
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'source-')));
});

describe('a source folder of its own', () => {
  const change = async (work: () => unknown) => {
    await prepareTaskSource(folder, reviewed);
    await work();
    return collectTaskSource(folder, reviewed);
  };

  test('gives back what is new or changed, and no more', async () => {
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
});

describe('a bound working copy', () => {
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.c', ...args], {
      cwd: join(folder, 'copy'),
      encoding: 'utf8',
    }).trim();

  /** A copy that holds local work of its own, as an Action begins in it. */
  async function begun() {
    for (const { path, content } of reviewed) await put(`copy/${path}`, content);
    await put('copy/menu.php', 'menu');
    await put('copy/logo.png', LOGO);
    await put('copy/.gitignore', 'node_modules/\n');
    git('init', '-q', '-b', 'main');
    git('add', '.');
    git('commit', '-q', '-m', 'First');
    await put('copy/menu.php', 'a menu of mine');
    await put('copy/node_modules/a.js', 'a');
    symlinkSync('a.js', join(folder, 'copy/node_modules/b.js'));
    const revision = git('rev-parse', 'HEAD');
    const binding = {
      bound: true,
      path: join(folder, 'copy'),
      repository: 'robin/bakery',
      revision,
      branch: 'main',
      latest: revision,
      upToDate: true,
      history: 'full',
    } as const;
    const files = [...reviewed, { path: 'menu.php', content: 'menu' }];
    const snapshot = { repository: 'robin/bakery', revision, files };
    const before = await prepareBoundTaskSource(folder, binding, snapshot, signal);
    expect(JSON.parse(await readFile(join(folder, 'source-before.json'), 'utf8'))).toEqual(before);
    expect(before.protected.sort()).toEqual(['.gitignore', 'logo.png', 'menu.php']);
    return { before, binding };
  }
  async function change(work: () => unknown) {
    const { before, binding } = await begun();
    await work();
    return collectBoundTaskSource(before, binding, signal);
  }

  test('leaves out what the person’s own Git settings ignore, and what macOS leaves everywhere', async () => {
    const home = mkdtempSync(join(tmpdir(), 'home-'));
    await writeFile(
      join(home, '.gitconfig'),
      '[user]\n\tname = A\n[core]\n\texcludesFile = ~/mine\n',
    );
    await writeFile(join(home, 'mine'), '*.bak\n.idea/\n');
    vi.stubEnv('HOME', home);
    const beside = async (place: string) => {
      await put(`${place}/style.css`, 'red');
      for (const name of ['style.css.bak', '.idea/a.xml', 'parts/.DS_Store'])
        await put(`${place}/${name}`, Buffer.from([0, 0xff]));
    };
    const changes = [{ path: 'style.css', content: 'red' }];
    expect(await change(() => beside('copy'))).toEqual(changes);
    await prepareTaskSource(folder, reviewed);
    await beside('source');
    expect(await collectTaskSource(folder, reviewed)).toEqual(changes);
    vi.unstubAllEnvs();
  });

  test('gives back the Action’s own changes, and leaves local work out', async () => {
    const changes = await change(async () => {
      await put('copy/style.css', 'body { color: red }\n');
      await put('copy/parts/footer.php', 'footer');
      await put('copy/node_modules/c.js', 'c');
    });
    expect(changes).toEqual([
      { path: 'parts/footer.php', content: 'footer' },
      { path: 'style.css', content: 'body { color: red }\n' },
    ]);
  });

  test('shows what is in review, and leaves the person’s own work alone', async () => {
    const shown = ['a.css', 'b.css', 'c.css', 'parts/new.css', 'declined.css'] as const;
    for (const path of shown.slice(0, 3)) await put(`copy/${path}`, 'live');
    git('init', '-q', '-b', 'main');
    git('add', '.');
    git('commit', '-q', '-m', 'First');
    await put('copy/b.css', 'mine');
    await put('copy/c.css', 'declined');
    await put('copy/declined.css', 'declined');
    const declined = [blobId(Buffer.from('declined'))];
    const files = shown.slice(0, 4).map((path) => ({ path, content: `${path} in review` }));
    const former = { 'c.css': declined, 'declined.css': declined };
    const copy = join(folder, 'copy');
    await showReviewed(copy, git('rev-parse', 'HEAD'), { files, former }, signal);
    const texts = shown.map((path) => readFile(join(copy, path), 'utf8').catch(() => undefined));
    expect(await Promise.all(texts)).toEqual([
      'a.css in review',
      'mine',
      'c.css in review',
      'parts/new.css in review',
      undefined,
    ]);
  });

  /** Everything in the copy, and what Git says of it. */
  const state = () => {
    const files = execFileSync('find', ['.', '-path', './.git', '-prune', '-o', '-print'], {
      cwd: join(folder, 'copy'),
      encoding: 'utf8',
    });
    return [files.split('\n').sort(), git('status', '-sb'), git('diff'), git('log', '--oneline')];
  };
  const putBack = (until = Number.POSITIVE_INFINITY) =>
    putBackBoundTaskSource(folder, join(folder, 'unfinished'), until);

  test.each<[string, () => unknown]>([
    [
      'new, changed and missing files',
      () => {
        appendFileSync(join(folder, 'copy/style.css'), 'half');
        rmSync(join(folder, 'copy/parts'), { recursive: true });
        return put('copy/blocks/new/a.css', 'a');
      },
    ],
    [
      'files that no Action publishes',
      async () => {
        await put('copy/logo.png', Buffer.from([0, 1]));
        await put('copy/.gitignore', 'style.css\n');
        linkSync(join(folder, 'copy/style.css'), join(folder, 'copy/again.css'));
      },
    ],
    [
      'a link in the place of a folder',
      () => {
        rmSync(join(folder, 'copy/parts'), { recursive: true });
        symlinkSync(tmpdir(), join(folder, 'copy/parts'));
      },
    ],
    [
      'a folder in the place of a file',
      async () => {
        rmSync(join(folder, 'copy/style.css'));
        await put('copy/style.css/a.css', 'a');
      },
    ],
    [
      'a commit, with the person’s own work in it',
      async () => {
        await put('copy/new.css', 'a');
        git('add', '.');
        git('commit', '-qm', 'Second');
      },
    ],
    [
      'another branch',
      () => {
        git('checkout', '-qb', 'other');
        appendFileSync(join(folder, 'copy/style.css'), 'half');
        git('add', 'style.css');
      },
    ],
    ['the person’s own file, gone', () => rmSync(join(folder, 'copy/menu.php'))],
  ])('stands as before after a failed Action: %s', async (_, work) => {
    await begun();
    const before = state();
    await work();
    expect(await putBack()).toMatchObject({ left: [] });
    expect(state()).toEqual(before);
    expect(await putBack()).toEqual({ files: [], left: [] });
  });

  test('keeps what a failed Action had made, and leaves alone what the person works on', async () => {
    await begun();
    await put('copy/style.css', 'half');
    await put('copy/menu.php', 'a longer menu of mine');
    const file = join(folder, 'copy/parts/header.php');
    await put('copy/parts/header.php', 'mine, after the computer had crashed');
    const crash = Date.now() + 1000;
    utimesSync(file, new Date(), new Date(crash + 1000));
    expect(await putBack(crash)).toEqual({
      files: ['style.css'],
      left: ['menu.php', 'parts/header.php'],
    });
    expect(await readFile(join(folder, 'unfinished/style.css'), 'utf8')).toBe('half');
    expect(await readFile(join(folder, 'copy/style.css'), 'utf8')).toBe('body {}\n');
    expect(await readFile(join(folder, 'copy/menu.php'), 'utf8')).toBe('a longer menu of mine');
  });

  test('a commit of the person’s own stays while an Action fails', async () => {
    await begun();
    git('commit', '-qm', 'My menu', 'menu.php');
    await put('copy/style.css', 'half');
    expect(await putBack()).toEqual({ files: ['style.css'], left: [] });
    expect([git('log', '-1', '--format=%s'), git('status', '--porcelain')]).toEqual([
      'My menu',
      '',
    ]);
  });

  test.each<[string, () => unknown]>([
    ['produced no source changes', () => {}],
    ['already contained local work', () => appendFileSync(join(folder, 'copy/menu.php'), 'x')],
    ['already contained local work', () => rmSync(join(folder, 'copy/menu.php'))],
    ['Source deletion requires', () => rmSync(join(folder, 'copy/style.css'))],
    ['Binary, large or sensitive', () => put('copy/new.png', Buffer.from([0xff, 0, 1]))],
    ['Binary, large or sensitive', () => put('copy/wp-config.php', 'a')],
    ['Linked or replaced', () => symlinkSync('/etc/passwd', join(folder, 'copy/users'))],
    [
      'Linked or replaced',
      () => linkSync(join(folder, 'copy/style.css'), join(folder, 'copy/again.css')),
    ],
    ['Git revision changed', () => git('commit', '-qam', 'Second')],
    ['Git revision changed', () => git('checkout', '-q', '-b', 'other')],
    ['Git revision changed', () => git('add', 'menu.php')],
  ])('stops the publishing: %s', async (sentence, work) => {
    await expect(change(work)).rejects.toThrow(sentence);
  });
});
