import { expect, test } from 'vitest';
import { attachmentBytes, MAX_IMAGE_TOTAL } from '../../../shared/cloud/index.ts';
import { type Attachment, Attachments } from './attachments.ts';

const file = (name: string) => new File(['x'], name, { type: 'image/png' });
const ofBytes = (bytes: number) => `data:image/png;base64,${'A'.repeat(Math.floor(bytes / 3) * 4)}`;
const moment = () => new Promise((resolve) => setTimeout(resolve, 5));

function composer() {
  let shown: readonly Attachment[] = [];
  let error = '';
  const rooms: number[] = [];
  const attachments = new Attachments({
    onChange: (next) => {
      shown = next;
    },
    onError: (next) => {
      error = next;
    },
    prepare: async ({ name }, most) => {
      rooms.push(most);
      if (name.endsWith('.gif')) throw new Error('Not this one.');
      return 'data:image/png;base64,AAAA';
    },
  });
  return { attachments, names: () => shown.map(({ name }) => name), error: () => error, rooms };
}

test('what was wrong stays to be read until better pictures come', async () => {
  const { attachments, names, error } = composer();
  for (const name of ['moving.gif', 'a/b.png', '']) attachments.add(file(name));
  expect(attachments.isPreparing).toBe(true);
  await moment();
  expect(names()).toEqual(['a-b.png', 'Screenshot.png']);
  expect(error()).toBe('Not this one.');
  await attachments.add(file('later.png'));
  expect(error()).toBe('');
});

test('twenty pictures are the most, prepared or not', async () => {
  const { attachments, names, error } = composer();
  for (let count = 0; count < 21; count++) attachments.add(file(`${count}.png`));
  await moment();
  expect(names()).toHaveLength(20);
  expect(error()).toBe('Attach up to 20 images per message.');
});

test('photos that come one by one share the message, and leave a small picture as it is', async () => {
  const natural: Record<string, number> = { 'icon.png': 30_000 };
  const attachments = new Attachments({
    onChange: () => {},
    onError: (error) => expect(error).toBe(''),
    prepare: async ({ name }, most) => ofBytes(Math.min(natural[name] ?? 3_900_000, most)),
  });
  for (const name of ['1.png', 'icon.png', '2.png', '3.png', '4.png'])
    await attachments.add(file(name));
  const sizes = attachments.images.map(attachmentBytes);
  expect(Math.min(...sizes)).toBe(30_000);
  const photos = sizes.filter((size) => size > 30_000);
  expect(photos).toHaveLength(4);
  for (const size of photos) expect(size).toBeCloseTo((MAX_IMAGE_TOTAL - 30_000) / 4, -2);
});

test('beside too many pictures that were put back, another one has no room', async () => {
  const { attachments, error, rooms } = composer();
  const dataUrl = `data:image/png;base64,${'A'.repeat(4_000_000)}`;
  attachments.putBack(['1', '2', '3'].map((id) => ({ id, name: `${id}.png`, dataUrl })));
  await attachments.add(file('later.png'));
  expect(rooms).toEqual([0]);
  expect(error()).toContain('must total less than 8 MB');
});
