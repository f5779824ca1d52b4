/*
 * Checks the page's HTML as text; the semicolon closes the expected list, so a further source
 * after the origin fails too.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { PRODUCTION_ORIGIN } from '../shared/product.ts';

test('the page may frame the released cloud service', () => {
  const page = readFileSync(new URL('./index.html', import.meta.url), 'utf8');
  expect(page).toContain(`frame-src 'self' ${PRODUCTION_ORIGIN};`);
});
