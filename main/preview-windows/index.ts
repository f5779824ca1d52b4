export { closeCopyPreviewWindow, openCopyPreviewWindow } from './copy-windows.ts';
