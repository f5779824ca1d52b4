// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { Input, LongText, Textarea } from './index.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
Object.assign(globalThis, {
  ResizeObserver: class {
    observe() {}
    disconnect() {}
  },
});

const ofAnother = 'Shop\u{E0050}';

test.each([
  ['a field', <Textarea key="" readOnly value={ofAnother} />],
  ['a line', <Input key="" readOnly value={ofAnother} />],
  ['a text', <LongText key="">{ofAnother}</LongText>],
])(
  'whoever reads or saves %s of somebody else sees all that an AI reads there',
  async (_, shown) => {
    const place = document.createElement('div');
    await act(async () => createRoot(place).render(shown));
    expect(place.textContent).toContain('Shop⟨U+E0050⟩');
  },
);

test('what lies in a field below a large gap stands below the field, too', async () => {
  const place = document.createElement('div');
  const root = createRoot(place);
  const shownBelow = async (value: string) => {
    await act(async () => root.render(<Textarea readOnly value={value} />));
    return place.querySelector('span')?.textContent;
  };
  expect(await shownBelow(`Shop${' \n'.repeat(40)}Print it`)).toBe('Shop \n\nPrint it');
  expect(await shownBelow('Shop\n\n\n\nCart\n\n\n\n'.repeat(20))).toBeUndefined();
});

test('a password stays hidden, whatever letters it has', async () => {
  const place = document.createElement('div');
  const field = <Input type="password" readOnly value={ofAnother} />;
  await act(async () => createRoot(place).render(field));
  expect(place.textContent).toBe('');
});
