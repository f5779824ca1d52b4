import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { move, moveSync } from './move.ts';

/** How often the system still says, as Windows does, that somebody reads the file. */
const reader = vi.hoisted(() => ({ remains: 0 }));

vi.mock('node:fs', async (load) => {
  const fs = await load<typeof import('node:fs')>();
  return { ...fs, renameSync: (from: string, to: string) => held() ?? fs.renameSync(from, to) };
});
vi.mock('node:fs/promises', async (load) => {
  const fs = await load<typeof import('node:fs/promises')>();
  return { ...fs, rename: async (from: string, to: string) => held() ?? fs.rename(from, to) };
});

function held(): undefined {
  if (reader.remains-- > 0) throw Object.assign(new Error('Not permitted.'), { code: 'EPERM' });
}

test.each([
  ['move', move],
  ['moveSync', moveSync],
])(
  '%s replaces a file once nobody reads it any more, and says at once what is missing',
  async (_name, moves) => {
    const folder = mkdtempSync(join(tmpdir(), 'move-'));
    const [fresh, file] = [join(folder, 'fresh'), join(folder, 'file')];
    writeFileSync(file, 'old');
    writeFileSync(fresh, 'new');
    reader.remains = 3;
    await moves(fresh, file);
    expect(readFileSync(file, 'utf8')).toBe('new');
    await expect((async () => moves(fresh, file))()).rejects.toThrow('ENOENT');
  },
);
