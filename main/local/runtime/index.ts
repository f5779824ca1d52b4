export { whileAdmitted } from './admitted.ts';
export { verifyLocalWordPressHttp } from './isolated-check.ts';
export { LocalWordPressRuntimes, type RuntimeOrder } from './registry.ts';
export { verifyLocalWordPressUrl } from './router-check.ts';
