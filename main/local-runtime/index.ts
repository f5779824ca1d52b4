export { verifyLocalWordPressHttp } from './isolated-check.ts';
export { verifyLocalWordPressUrl } from './router-check.ts';
