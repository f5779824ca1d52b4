export { DatabaseToolError, runClient } from './client.ts';
export { importable } from './importable.ts';
export { type CopyRuntimeRelease, createRuntimePreparation } from './prepare-runtime.ts';
export { createRestoreCheck } from './restore-check.ts';
export { LARGE_STATEMENTS } from './server.ts';
