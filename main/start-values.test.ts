import { expect, test } from 'vitest';
import { PRODUCTION_ORIGIN } from '../shared/product.ts';
import { cloudOrigin, userDataFolder } from './start-values.ts';

test.each([
  [undefined, PRODUCTION_ORIGIN],
  ['', PRODUCTION_ORIGIN],
  ['https://cloud.example/base/', 'https://cloud.example/base/'],
  ['http://localhost:4310', 'http://localhost:4310'],
  ['http://127.0.0.1:9/', 'http://127.0.0.1:9/'],
])('cloud origin %j gives %s', (configured, expected) => {
  expect(cloudOrigin(configured)).toBe(expected);
});

test.each([
  'http://192.168.0.4',
  'http://[::1]:4310',
  'ftp://localhost',
  'http://localhost.example',
])('cloud origin %s stops start-up', (configured) =>
  expect(() => cloudOrigin(configured)).toThrow('Invalid cloud origin'),
);

test('a chosen profile folder is taken unchanged, and must be absolute', () => {
  const place = { applicationData: '/data', packaged: false };
  expect(userDataFolder({ ...place, chosen: '/else/where' })).toBe('/else/where');
  expect(userDataFolder({ ...place, chosen: '' })).toBe('/data/Brightfen Trellane Dev');
  expect(() => userDataFolder({ ...place, chosen: 'else/where' })).toThrow(
    'Invalid profile directory',
  );
});
