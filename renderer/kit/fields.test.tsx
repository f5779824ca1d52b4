// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { loadTexts } from '../../shared/texts/index.ts';
import { applyLanguage } from '../language/index.ts';
import { Button, Form, TextField } from './index.ts';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

test('what a field lacks is said in the window’s language, until it lacks nothing', async () => {
  // Loaded before the switch, as the expected messages are Ukrainian.
  await loadTexts('uk');
  applyLanguage('person', 'uk');
  const onSubmit = vi.fn();
  const page = document.body.appendChild(document.createElement('main'));
  act(() =>
    createRoot(page).render(
      <Form isBusy={false} onSubmit={onSubmit}>
        <TextField label="Email" type="email" required />
        <Button type="submit">Send</Button>
      </Form>,
    ),
  );
  const field = page.querySelector('input') as HTMLInputElement;
  const problemOf = (value: string) => {
    // The page itself can fill a field, too, and tells nobody.
    field.value = value;
    // Setting `value` fires no input event, so the message from the last attempt still marks the
    // field as invalid. The click has to clear it before the browser checks the form, or a good
    // address would be refused, too.
    page.querySelector('button')?.click();
    // Holds our own text, set during the `invalid` event that the failed check fires, and is empty
    // once the field passes.
    return field.validationMessage;
  };
  expect(problemOf('')).toBe('Заповніть це поле.');
  expect(problemOf('robin')).toBe('Введіть повну адресу електронної пошти.');
  expect(onSubmit).not.toHaveBeenCalled();
  expect(problemOf('robin@studio.example')).toBe('');
  // Once in three attempts: the browser fires no submit event while a field is invalid.
  expect(onSubmit).toHaveBeenCalledOnce();
});
