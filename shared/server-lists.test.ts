import { expect, test } from 'vitest';
import { leftBeside, linksIn, tablesIn } from './server-lists.ts';

test.each([
  [
    'the folder beside the website’s',
    ['vendor/a/b.php', 'vendor/c.php', '.env'],
    ['vendor', '.env'],
  ],
  [
    'no file that a link has brought there, but its neighbours',
    ['shared/keys.php', 'shared/more.php'],
    ['shared'],
  ],
  ['tools of the person', ['.wp-cli/packages/autoload.php'], []],
])('of what settings run elsewhere, a copy lacks %s', (_, files, expected) => {
  const website = { folder: '/home/ada/bakery/web', beside: files.map(at) };
  expect(leftBeside(website, [{ place: at('shared/keys.php') }])).toEqual(expected.map(at));
});
const at = (path: string) => `/home/ada/bakery/${path}`;

test('a server’s own programs are no part of a website, but settings that lie anywhere else are', () => {
  const beside = ['/usr/share/php/monitor.php', '/etc/bakery/keys.php'];
  expect(leftBeside({ folder: '/srv/www', beside }, [])).toEqual(['/etc/bakery/keys.php']);
});

test('tables are known by their names, wherever the database’s client puts them in its frame', () => {
  const output = `Notice: Undefined index
+---------+
|  wp_one |
| wp_two  |
| my list |
+---------+
wp_three`;
  expect(tablesIn(output)).toEqual(['wp_one', 'wp_two', 'my list', 'wp_three']);
});

test.each([
  ['./a..b/...', true],
  ['./..hidden/.env', true],
  ['./blog./wp-content', true],
  ['./../neighbour', false],
  ['./a/../../..', false],
])('a link at %s is read: %s', (path, isRead) => {
  expect(linksIn(`outside\t${path}\t/srv`) !== undefined).toBe(isRead);
});
