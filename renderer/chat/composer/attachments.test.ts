import { expect, test } from 'vitest';
import { type Attachment, Attachments } from './attachments.ts';

const file = (name: string) => new File(['x'], name, { type: 'image/png' });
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

test('beside too many pictures that were put back, another one has no room', async () => {
  const { attachments, error, rooms } = composer();
  const dataUrl = `data:image/png;base64,${'A'.repeat(4_000_000)}`;
  attachments.putBack(['1', '2', '3'].map((id) => ({ id, name: `${id}.png`, dataUrl })));
  await attachments.add(file('later.png'));
  expect(rooms).toEqual([0]);
  expect(error()).toContain('must total less than 8 MB');
});
