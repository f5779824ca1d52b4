export { App } from './app.tsx';
export { installQuietScrollbars } from './quiet-scrollbars.ts';
