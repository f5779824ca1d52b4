import type { Provider } from './index.ts';

const SIGN_IN =
  'The person has to sign in first, in the tab that Trellane has opened. Ask them to, then observe again.';

/** Lets an agent find its own way: it reads a page, and presses one of the controls that it was told of. */
export const pageByPage: Provider['operations'] = {
  'page-observe': async (tab) =>
    (await tab.asksToSignIn())
      ? { snapshot: crypto.randomUUID(), origin: '', title: SIGN_IN, controls: [] }
      : tab.act('observe'),
  'page-click': (tab, { snapshot, reference }) =>
    tab.act('click', String(snapshot), String(reference)),
};
