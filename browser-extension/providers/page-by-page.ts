import type { Provider } from './index.ts';

/** Lets an agent find its own way: it reads a page, and presses one of the controls that it was told of. */
export const pageByPage: Provider['operations'] = {
  'page-observe': (tab) => tab.act('observe'),
  'page-click': (tab, { snapshot, reference }) =>
    tab.act('click', String(snapshot), String(reference)),
};
