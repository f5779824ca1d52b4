export { createContextSave } from './context-save.ts';
export { watchPersonalFiles } from './personal-edits.ts';
export { editsIn, saveInSight } from './save-in-sight.ts';
export { type BackgroundUploads, createBackgroundUploads } from './uploads.ts';
export { createWaitingEdits, type TellOfEdits, type WaitingEdits } from './waiting-edits.ts';
