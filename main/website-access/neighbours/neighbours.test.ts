import { expect, test, vi } from 'vitest';
import type { PermissionQuestion } from '../../../shared/cloud/index.ts';
import { admitBesideNeighbours } from './index.ts';

const names = Array.from({ length: 30 }, (_, at) => `site${at}`);
const surroundings = {
  home: '/root',
  begins: ['/home/site0/public_html'],
  aliases: '',
  websites: names.map((name, at) => ({
    id: name,
    address: `https://${name}.example`,
    folders: [`/home/${name}/public_html`],
    ...(at && { question: { id: name, kind: 'website' as const, name } }),
  })),
};
const EVERY = 'ls -d /home/*/public_html';

test('one question lists all websites that a command names', async () => {
  const ask = vi.fn(async (_: readonly PermissionQuestion[]) => {});
  const admit = admitBesideNeighbours(async () => surroundings, ask, ['site1/index.php']);
  await admit(EVERY);
  expect(ask.mock.calls.map(([questions]) => questions.map(({ name }) => name))).toEqual([
    names.slice(1),
  ]);
  await admit('cat wp-config.php');
  expect(ask).toHaveBeenCalledTimes(1);
});

test('nobody is asked while commands run by a login that opens no other website', async () => {
  const ask = vi.fn(async () => {});
  let isAlone = true;
  const admit = admitBesideNeighbours(async () => ({ ...surroundings, isAlone }), ask);
  await admit(EVERY);
  expect(ask).not.toHaveBeenCalled();
  // The server lets that login in no more, and the website works by the hosting's.
  isAlone = false;
  await admit(EVERY);
  expect(ask).toHaveBeenCalledTimes(1);
});
