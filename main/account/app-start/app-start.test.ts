/*
 * Checks on real temporary folders that a start is remembered for one profile folder and not for a
 * copy of it.
 */
import { cp, mkdtemp } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { createAppStart } from './index.ts';

test('a start knows the one before it, but not in a copied profile', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'profile-'));
  const start = createAppStart(profile);
  const first = await start();
  expect(await start()).toBe(first);
  expect(first).not.toHaveProperty('formerId');

  const copy = await mkdtemp(join(tmpdir(), 'profile-'));
  await cp(profile, copy, { recursive: true, preserveTimestamps: true });
  // The copied file still carries the first folder's number, which differs from this one's, so the
  // id beside it is dropped.
  expect(await createAppStart(copy)()).not.toHaveProperty('formerId');
  expect(await createAppStart(profile)()).toMatchObject({ formerId: first.id });
});
