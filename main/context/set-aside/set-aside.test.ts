import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import type { SetAsideText } from '../../../shared/bridge/index.ts';
import { createSetAside } from './index.ts';

const repository = '/api/repositories/context';

function kept() {
  const folder = mkdtempSync(join(tmpdir(), 'aside-'));
  const publish = vi.fn<(texts: SetAsideText[]) => void>();
  const setAside = createSetAside({
    user: () => 'ann',
    personalFolder: () => join(folder, 'ann'),
    publish,
    showInFolder() {},
  });
  return { folder, setAside, publish };
}

test('a lasting refusal is told once, also after the person has seen it', async () => {
  const { folder, setAside, publish } = kept();
  const refused = { repository, folder, paths: [], refusal: 'You may only read.' };
  setAside.keep({ userId: 'ann', chatId: 'chat:website' }, refused);
  setAside.keep({ userId: 'ann', chatId: 'chat:website' }, refused);
  await expect.poll(() => publish.mock.calls.length).toBe(2);
  const [text, ...others] = await setAside.handle({ action: 'list' });
  expect([text, others]).toMatchObject([{ chatId: 'chat', refusal: 'You may only read.' }, []]);
  expect(await setAside.handle({ action: 'dismiss', id: text?.id ?? '' })).toEqual([]);
  setAside.keep({ userId: 'ann', chatId: 'chat' }, refused);
  await expect.poll(() => publish.mock.lastCall).toEqual([[]]);
  setAside.keep({ userId: 'ann', chatId: 'other chat' }, refused);
  await expect.poll(() => publish.mock.lastCall).toMatchObject([[{ chatId: 'other chat' }]]);
});

test('what was set aside can be read, and nothing else of the person', async () => {
  const { folder, setAside, publish } = kept();
  writeFileSync(join(folder, 'notes.md'), 'Mine.');
  writeFileSync(join(folder, '../secret'), 'Key.');
  symlinkSync('../secret', join(folder, 'link.md'));
  setAside.keep({ userId: 'ann' }, { repository, folder, paths: ['notes.md', 'link.md'] });
  await expect.poll(() => publish.mock.calls.length).toBe(1);
  const [{ id = '' } = {}] = await setAside.handle({ action: 'list' });
  expect(await setAside.file({ id, path: 'notes.md' })).toBe('Mine.');
  for (const path of ['link.md', '../secret'])
    await expect(setAside.file({ id, path })).rejects.toThrow('This text is not on this computer');
});
