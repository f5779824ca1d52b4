export { loadAutoUpdater } from './auto-updater.ts';
export { UpdateController } from './controller.ts';
export { stepAsideForUpdate, writeHandoff } from './hand-off.ts';
