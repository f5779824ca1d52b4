import { expect, test } from 'vitest';
import { Composer } from './composer.ts';

test('a prepared text takes the place of another one, and never of what a person has written', () => {
  const composer = new Composer();
  const text = () => composer.getState().text;
  expect(composer.prepare('Review it')).toBe(true);
  expect(composer.prepare('Plan it')).toBe(true);
  expect([text(), composer.isUntouched]).toEqual(['Plan it', true]);
  composer.setText('Plan it today');
  expect(composer.isUntouched).toBe(false);
  expect(composer.prepare('Review it')).toBe(false);
  expect(text()).toBe('Review it\n\nPlan it today');

  composer.setText('');
  const image = { id: 'a', name: 'a.png', dataUrl: 'data:image/png;base64,AAAA' };
  composer.attachments.putBack([image]);
  expect(composer.prepare('Review it')).toBe(false);
});
