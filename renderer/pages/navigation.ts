/*
 * Derives the command menu, the sidebar and the page titles from the table of pages. Both lists
 * are filtered and sorted once, as the module loads, and keep label keys; menu labels and titles
 * are put into words at each call.
 */
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { t } from '../language/index.ts';
import { PAGES, type Page, type PageEntry } from './table.tsx';

export const pageEntry = (page: Page): PageEntry => PAGES[page];

const entries = Object.entries<PageEntry>(PAGES) as [Page, PageEntry][];

/** The pages with a line in that list, in its order. */
const listed = <List extends 'menu' | 'sidebar'>(list: List) =>
  entries
    .flatMap(([page, entry]) => {
      // A page without a line in this list drops out, as `team` would without its `menu`.
      const line = entry[list];
      return line ? [{ page, ...line }] : [];
    })
    .sort((one, other) => one.place - other.place);

const menuPages = listed('menu');
export const sidebarPages = listed('sidebar');

/** The pages as the command menu offers them. */
export const mainNavigation = () => menuPages.map(({ page, label }) => ({ page, title: t(label) }));

/**
 * A title may depend on the data: `hosting-connection` shows the hosting's own name once its id is
 * found.
 */
export function pageTitle(route: { page: Page; hostingId?: string }, data: WorkspaceSnapshot) {
  const { title } = pageEntry(route.page);
  return typeof title === 'function' ? title(route, data) : t(title);
}
