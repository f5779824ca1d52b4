export { closeCopyPreviewWindow, openCopyPreviewWindow } from './copy-windows.ts';
export { openLocalRuntimePreviewWindow } from './local-window.ts';
