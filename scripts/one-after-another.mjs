// Runs before each file of tests, of which one process tries many.
import { inject, vi } from 'vitest';

/** All begin with the environment that the process was started with. */
const kept = Symbol.for('trellane.environment');
globalThis[kept] ??= { ...process.env };
for (const name of Object.keys(process.env))
  if (!Object.hasOwn(globalThis[kept], name)) delete process.env[name];
Object.assign(process.env, globalThis[kept]);

/** Nor do they inherit a clock that an earlier file has stopped: waiting by it would never end. */
vi.useRealTimers();
vi.unstubAllGlobals();

if (!inject('isAlone'))
  vi.mock = vi.doMock = () => {
    throw new Error('Other files may have loaded this module: see `alone` in vitest.config.ts.');
  };

/** The window's modules remember who is signed in, their language, and more. */
if (typeof document !== 'undefined') {
  vi.resetModules();
  document.body.replaceChildren();
  localStorage.clear();
  delete window.trellane;
}
