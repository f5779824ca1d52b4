import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { git, prepareFolder } from './git.ts';
import { repositoryIn } from './repository.ts';

test('a branch is found where Git has packed it away, and never by a name that leads elsewhere', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'repository-'));
  await prepareFolder(folder);
  const repository = repositoryIn(folder);
  const author = { id: '1', name: 'Robin', email: 'robin@studio.example' };
  const files = [{ path: 'notes.md', content: 'One' }];
  const first = { branch: 'main', parent: undefined, message: 'Notes', author, files };
  const head = await repository.commit(first);
  for (const _ of ['in its file', 'packed']) {
    expect(await repository.headOf('main')).toBe(head);
    expect(await repository.headOf('../heads/main')).toBeUndefined();
    await git(folder, 'pack-refs', '--all');
  }
});
