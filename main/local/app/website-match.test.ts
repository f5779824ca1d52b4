import { expect, test } from 'vitest';
import {
  isLocalRouterUrl,
  isNamedLike,
  isTrellaneCopyFolder,
  trellaneCopyPrefix,
} from './index.ts';

const SITE = 'https://www.Harbor-Bakery.example/';

test.each([
  ['harbor-bakery-example-trellane-0123456789ab', SITE, true],
  ['harbor-bakery-example-trellane-0123456789ab-2', SITE, false],
  ['harbor-bakery-example-trellane-0123456789AB', SITE, false],
  [
    'd1acpjx3f-a-very-long-name-o-trellane-0123456789ab',
    'https://яндекс.a-very-long-name.org',
    true,
  ],
])('%s is a copy of %s: %s', (folder, url, isCopy) => {
  expect(isTrellaneCopyFolder(folder, url)).toBe(isCopy);
});

test.each([
  'https://пекарня.укр',
  'https://пекарня-київ.ua',
  'https://café.fr',
  'http://[::1]:8080',
])('a copy of %s has an address', (url) => {
  const address = `http://${trellaneCopyPrefix(url)}0123456789ab.local`;
  expect(URL.canParse(address) && isLocalRouterUrl(new URL(address))).toBe(true);
});

test.each([
  ['Harbor  Bakery', 'shop.local', true],
  ['Shop', 'harbor-bakery.example.TEST', true],
  ['Harbor-Bakery-Example-Trellane-0123456789AB', 'shop.local', true],
  ['Harbor Bakery 2', 'harbor-bakery2.local', false],
])('a site named %s at %s may belong to it: %s', (name, domain, mayBelong) => {
  expect(isNamedLike({ name, domain }, SITE)).toBe(mayBelong);
});
