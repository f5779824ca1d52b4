import { PAGES, type Page, pageEntry } from '../pages/index.ts';

export type { Page };

export const pages = Object.keys(PAGES) as Page[];

export type Route = {
  page: Page;
  /** The section shown, the task on the pages of Actions, the skill on "library", the connector on "connectors". */
  section?: string;
  /** Only on "hosting-connection". */
  hostingId?: string;
};

const hostingIdForm = /^[0-9a-f-]{36}$/i;

/**
 * The route that an address names. The desktop build keeps it in the fragment, the web build in path
 * and query. Whatever the grammar does not know is dropped.
 */
export function readRoute(
  address: Pick<Location, 'hash' | 'pathname' | 'search'>,
  desktop: boolean,
): Route {
  const text = desktop ? address.hash.slice(1) : address.pathname + address.search;
  const [path = '', query = ''] = text.split('?');
  const name = path.replace(/^\//, '');
  const page = name === 'automations' ? 'schedules' : knownPage(name);
  const values = new URLSearchParams(query);
  const section = values.get('section');
  const hostingId = values.get('hosting');
  return {
    page,
    ...(section && hasSection(page, section) && { section }),
    ...(hostingId && hasHosting(page, hostingId) && { hostingId }),
  };
}

/** The address of a route, relative to the window's page, in its clean form. */
export function routeUrl(route: Route, desktop: boolean): string {
  const page = knownPage(route.page);
  const query = queryOf({ ...route, page });
  return `${desktop ? '#' : ''}/${page === 'chat' ? '' : page}${query && `?${query}`}`;
}

/** The page's place in another workspace, which has no website, hosting, Action or skill of the first. */
export const routeElsewhere = ({ page }: Route): Route => ({
  page: knownPage(pageEntry(page).elsewhere ?? page),
});

function queryOf({ page, section, hostingId }: Route): string {
  const sectionPart =
    section && hasSection(page, section) ? `section=${encodeURIComponent(section)}` : '';
  if (page !== 'hosting-connection') return sectionPart;
  if (!hostingId || !hasHosting(page, hostingId)) return '';
  return `hosting=${encodeURIComponent(hostingId)}${sectionPart && `&${sectionPart}`}`;
}

const knownPage = (name: string): Page => pages.find((page) => page === name) ?? 'chat';

const hasHosting = (page: Page, id: string) =>
  page === 'hosting-connection' && hostingIdForm.test(id);

function hasSection(page: Page, section: string): boolean {
  const { section: accepted } = pageEntry(page);
  return accepted instanceof RegExp
    ? accepted.test(section)
    : (accepted?.includes(section) ?? false);
}
