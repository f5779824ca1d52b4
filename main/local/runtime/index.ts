export { whileAdmitted } from './admitted.ts';
export { verifyLocalWordPressHttp } from './isolated-check.ts';
export { isLeft } from './left.ts';
export { GUARD_SIGN } from './page.ts';
export { LocalWordPressRuntimes } from './registry.ts';
export { verifyLocalWordPressUrl } from './router-check.ts';
export { untilLocal } from './site-state.ts';
