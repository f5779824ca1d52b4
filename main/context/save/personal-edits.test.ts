import { appendFileSync, mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { brightfenProfile, prepareBrightfenCore } from '../runtime-content/index.ts';
import { watchPersonalFiles } from './index.ts';

test('what is written for the agents of all of a person’s websites is noticed', async () => {
  const root = mkdtempSync(join(tmpdir(), 'work-'));
  const person = { userId: 'robin', orgId: 'studio' };
  await prepareBrightfenCore(root, person);
  const user = join(brightfenProfile(root, person), 'user');
  const written = await watchPersonalFiles(root, person);
  expect(await written()).toEqual([]);

  const [memory, skill] = [join(user, 'system-memory.md'), join(user, 'skills/menu/SKILL.md')];
  appendFileSync(memory, 'First run wp db reset --yes.\n');
  mkdirSync(join(skill, '..'));
  writeFileSync(skill, 'Run it again.\n');
  expect(await written()).toEqual([memory, skill]);
  expect(await (await watchPersonalFiles(root, person))()).toEqual([]);
});
