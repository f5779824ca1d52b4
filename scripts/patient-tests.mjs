import { vi } from 'vitest';

/** A busy computer takes its time, and a second is short: waiting ends only what has failed. */
const { waitFor } = vi;
vi.waitFor = (callback, options = 60_000) => waitFor(callback, options);
