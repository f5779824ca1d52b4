import { hasAuthContinuation } from '../sign-in/index.tsx';

const SECTIONS = [
  'account',
  'websites',
  'hostings',
  'connectors',
  'team',
  'library',
  'schedules',
  'settings',
  'contact',
  'website-settings',
  'hosting-connection',
] as const;
export type Section = (typeof SECTIONS)[number];

/** The section that an address shows: the overview for every one that the console does not know. */
export const accountSection = (path: string): Section =>
  SECTIONS.find((section) => path === `/${section}`) ?? 'account';

/** Where a signed-in person stands after arriving at an address. */
export function accountDestination(
  address: Pick<Location, 'pathname' | 'search' | 'hash'>,
): string {
  const { pathname, search, hash } = address;
  if (hasAuthContinuation(address)) return pathname + search + hash;
  const path = `/${accountSection(pathname)}`;
  return path === pathname ? path + search : path;
}

/** The address of a page: its workspace first, then what is its own. The overview stands for those that only the app has. */
export function sectionAddress(
  page: string,
  orgId: string,
  own: Record<string, string | undefined> = {},
): string {
  const section = accountSection(`/${page}`);
  const values = { workspace: orgId, ...(section === page && own) };
  const query = new URLSearchParams(
    Object.entries(values).filter((entry): entry is [string, string] => Boolean(entry[1])),
  );
  return `/${section}${query.size ? `?${query}` : ''}`;
}

/** The same section in another workspace, where a single website or hosting of the first is unknown. */
export function addressInWorkspace(address: string, orgId: string): string {
  const { pathname, searchParams } = new URL(address);
  for (const own of ['site', 'hosting', 'section']) searchParams.delete(own);
  searchParams.set('workspace', orgId);
  const list = { '/website-settings': '/websites', '/hosting-connection': '/hostings' }[pathname];
  return `${list ?? pathname}?${searchParams}`;
}
