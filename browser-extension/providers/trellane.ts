import type { Provider } from './index.ts';
import { pageByPage } from './page-by-page.ts';

const page = chrome.runtime.getManifest().homepage_url as string;

/** Our own page about this extension: on it a person sees the connection work without any hosting account. */
export const trellane: Provider = {
  start: page,
  pages: [page],
  comesBack: true,
  operations: pageByPage,
};
