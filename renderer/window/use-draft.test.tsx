// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, expect, test, vi } from 'vitest';
import { forgetKeptWords } from './kept-words.ts';
import { type Draft, useDraft } from './use-draft.ts';

const person = vi.hoisted(() => ({ id: 'ada' }));
vi.mock('./contexts.tsx', () => ({ usePerson: () => person }));
const OUTDATED = 'This was changed elsewhere.';
vi.mock('../cloud/index.ts', () => ({
  isOutdated: ({ message }: Error) => message === OUTDATED,
}));
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

type Fields = { name: string; note: string; revision: number };
let draft: Draft<Fields>;
type FormProps = { thing: string; revision: number; name?: string; note?: string };
function Form({ thing, revision, name = 'As it is', note = '' }: FormProps) {
  draft = useDraft(thing, () => ({ name, note, revision }));
  return null;
}

const root = createRoot(document.createElement('div'));
const show = (thing: string, revision = 1, record = {}) =>
  act(() => root.render(<Form thing={thing} revision={revision} {...record} />));
const leave = () => act(() => root.render(null));
const type = (name: string) => act(() => draft.edit({ name }));

afterEach(async () => {
  await leave();
  await forgetKeptWords('ada');
  person.id = 'ada';
});

test('what was typed is there again for its person and thing alone, on the version it was begun on', async () => {
  await show('skill');
  await type('Mine');
  await show('other skill');
  expect(draft).toMatchObject({ fields: { name: 'As it is' }, isLeftOver: false });
  await leave();
  person.id = 'bob';
  await show('skill');
  expect(draft.fields.name).toBe('As it is');
  await leave();
  person.id = 'ada';
  await show('skill', 2, { name: 'Theirs', note: 'New' });
  expect(draft).toMatchObject({ fields: { name: 'Mine', revision: 1 }, isLeftOver: true });

  // Only what was typed takes the place of theirs.
  await act(() => draft.replaceNewer?.());
  expect(draft.fields).toEqual({ name: 'Mine', note: 'New', revision: 2 });
  expect(draft.replaceNewer).toBeUndefined();

  await act(() => draft.discard());
  expect(draft).toMatchObject({ fields: { name: 'Theirs', revision: 2 }, isLeftOver: false });
});

test('words that were saved do not come back, those typed meanwhile do', async () => {
  await show('skill');
  await type('First');
  const { saved } = draft;
  await type('First and second');
  await act(() => saved({ revision: 2 }));
  await leave();
  await show('skill', 2);
  expect(draft.fields).toMatchObject({ name: 'First and second', revision: 2 });

  const done = draft.saved;
  await leave();
  // The answer comes when the form has gone.
  act(() => done());
  await show('skill', 3);
  expect(draft).toMatchObject({ fields: { name: 'As it is', revision: 3 }, isLeftOver: false });
});

test('what was typed after coming back to a form stays when its former view has saved', async () => {
  await show('skill');
  await type('Sent');
  const { saved } = draft;
  await leave();
  await show('skill');
  await type('Sent and more');
  await leave();
  act(() => saved());
  await show('skill');
  expect(draft.fields.name).toBe('Sent and more');
});

test('what others save while a form is open stands in it, beside what was typed or offered for replacement', async () => {
  await show('skill');
  await show('skill', 2, { name: 'Theirs' });
  expect(draft.fields).toMatchObject({ name: 'Theirs', revision: 2 });

  await act(() => draft.edit({ note: 'My note' }));
  await show('skill', 3, { name: 'Theirs again' });
  expect(draft.fields).toEqual({ name: 'Theirs again', note: 'My note', revision: 3 });
  expect(draft.replaceNewer).toBeUndefined();

  await show('skill', 4, { name: 'Theirs again', note: 'Their note' });
  expect(draft.fields).toMatchObject({ note: 'My note', revision: 3 });
  await act(() => draft.replaceNewer?.());
  expect(draft.fields).toMatchObject({ note: 'My note', revision: 4 });
});

test('a save is not taken back by the record as it was read before it', async () => {
  await show('skill');
  await type('Saved');
  await act(() => draft.saved({ revision: 2 }));
  await show('skill');
  expect(draft.fields).toMatchObject({ name: 'Saved', revision: 2 });
  await show('skill', 2, { name: 'Saved' });
  expect(draft.replaceNewer).toBeUndefined();
});

test('a save whose answer was lost is no conflict, whatever was typed since', async () => {
  await show('skill');
  await type('Mine');
  const refused = new Error(OUTDATED);
  const send = vi.fn().mockRejectedValueOnce(new Error('No answer')).mockRejectedValueOnce(refused);
  await expect(act(() => draft.save(send))).rejects.toThrow('No answer');
  await type('Mine and more');
  const saved = draft.save(send);
  await show('skill', 2, { name: 'Mine', note: 'Theirs' });
  await act(() => saved);
  const onTop = { name: 'Mine and more', note: 'Theirs', revision: 2 };
  expect(send).toHaveBeenLastCalledWith(onTop);

  await leave();
  await show('skill', 3, { name: 'Mine and more', note: 'Theirs' });
  expect(draft).toMatchObject({ isLeftOver: false, replaceNewer: undefined });
});

test('what both have changed is never replaced unasked', async () => {
  await show('skill');
  await type('Mine');
  const refused = new Error(OUTDATED);
  const send = vi.fn().mockRejectedValue(refused);
  const saved = expect(draft.save(send)).rejects.toThrow(OUTDATED);
  await show('skill', 2, { name: 'Theirs' });
  await saved;
  expect(send).toHaveBeenCalledOnce();
  expect(draft.replaceNewer).toBeDefined();
});
