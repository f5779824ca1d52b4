import { expect, test } from 'vitest';
import { SUPPORT_ADDRESS } from '../../../shared/product.ts';
import { opensOutside } from './outside-address.ts';

test.each([
  ['https://example.org/a', true],
  ['http://example.org', true],
  ['https://name:word@example.org', false],
  [`mailto:${SUPPORT_ADDRESS}?subject=Help`, true],
  [`mailto:${SUPPORT_ADDRESS.toUpperCase()}`, false],
  ['mailto:other@example.org', false],
  ['file:///etc/passwd', false],
  ['javascript:alert(1)', false],
  ['no address', false],
])('%s is handed to the system: %s', (address, opened) => {
  expect(opensOutside(address)).toBe(opened);
});
