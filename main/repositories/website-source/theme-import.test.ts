import {
  linkSync,
  mkdirSync,
  mkdtempSync,
  realpathSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { themeSourceFiles } from './theme-import.ts';

let cwd: string;
beforeEach(() => {
  cwd = realpathSync(mkdtempSync(join(tmpdir(), 'theme-')));
  put('style.css', '/*\nTheme Name : Harbor\n*/');
});
function put(path: string, content: string | Buffer = 'x') {
  const file = join(cwd, 'theme', path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, content);
}
const capture = (path = 'theme') => themeSourceFiles(cwd, path, new AbortController().signal);

test('secrets, packages, media and backups stay out of the repository, each with its reason', async () => {
  for (const path of [
    '.env.production',
    'wp-config.php.bak',
    'inc/uploads/photo.jpg',
    'error_log',
    'debug.log.2',
    '_backup/old.php',
    'site.sql',
    '.git/config',
    'composer.json',
    'vendor/a/b.php',
    'inc/vendor/kept.php',
    'keys.php',
  ])
    put(path);
  symlinkSync('/tmp', join(cwd, 'theme/node_modules'));
  const { files, leftOut } = await capture();
  expect(files.map(({ path }) => path)).toEqual([
    'composer.json',
    'inc/vendor/kept.php',
    'keys.php',
    'style.css',
  ]);
  expect(leftOut.total).toBe(10);
  expect(leftOut.reasons.map(({ paths }) => paths)).toEqual([
    ['node_modules', 'vendor/'],
    ['.env.production', 'wp-config.php.bak'],
    ['inc/uploads/'],
    ['debug.log.2', 'error_log'],
    ['_backup/', 'site.sql'],
    ['.git/'],
  ]);
});

const theme = () => join(cwd, 'theme');
test.for<[string, () => void]>([
  ['Linked theme source', () => symlinkSync('style.css', join(theme(), 'more.css'))],
  ['Linked theme source', () => linkSync(join(theme(), 'style.css'), join(theme(), 'more.css'))],
  ['Unsupported theme source path', () => put('a:b.php')],
  ['Select the editable theme source', () => put('film.mp4', Buffer.alloc(4_000_001))],
  [
    'Select the editable theme source',
    () => {
      for (let index = 0; index < 1000; index++) put(`${index}.php`);
    },
  ],
  ['Choose the actual verified', () => put('style.css', `${' '.repeat(8192)}Theme Name: Late`)],
])('a theme is refused: %s', async ([sentence, prepare]) => {
  prepare();
  await expect(capture()).rejects.toThrow(sentence);
});

test('only a plain folder of the workspace is a theme', async () => {
  symlinkSync('theme', join(cwd, 'linked'));
  await expect(capture('linked')).rejects.toThrow('Linked source folders');
  for (const path of ['../theme', 'nowhere', 'theme/style.css', ''])
    await expect(capture(path)).rejects.toThrow('Choose a theme folder inside');
});
