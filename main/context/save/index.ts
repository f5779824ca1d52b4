export { createContextSave } from './context-save.ts';
export { type BackgroundUploads, createBackgroundUploads } from './uploads.ts';
export { createWaitingEdits, type WaitingEdits } from './waiting-edits.ts';
