/*
 * Loads the module against a bundle whose entry document no longer fits its digest, and expects
 * the import itself to reject.
 */
import { expect, test, vi } from 'vitest';
import { bundle } from '../../../content/index.ts';

test('a changed entry document stops the start', async () => {
  const entrypoint = { ...bundle.entrypoint, text: `${bundle.entrypoint.text} ` };
  // The mock must be set before the dynamic import, which then picks it up.
  vi.doMock('../../../content/index.ts', () => ({ bundle: { ...bundle, entrypoint } }));
  await expect(import('./index.ts')).rejects.toThrow('Brightfen core integrity check failed');
});
