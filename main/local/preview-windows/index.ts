export { closeCopyPreviewWindow, openCopyPreviewWindow } from './copy-windows.ts';
export { closeLocalRuntimePreviewWindows, openLocalRuntimePreviewWindow } from './local-window.ts';
