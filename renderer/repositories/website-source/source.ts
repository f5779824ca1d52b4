import type {
  SourceFile,
  SourceSearch,
  SourceTree,
  WebsiteSourceStatus,
} from '../../../shared/bridge/index.ts';
import { websiteSourceRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';

/** The website's repository: the copy on this computer in the desktop app, the cloud's answers elsewhere. */
export function websiteSource(orgId: string, siteId: string) {
  const bridge = window.trellane?.websiteSource;
  const place = { org: orgId, site: siteId };
  const local = <Answer>(action: string, more = {}) =>
    bridge?.({ action, orgId, siteId, ...more } as never) as Promise<Answer>;
  return {
    isLocal: bridge !== undefined,
    status: () => local<WebsiteSourceStatus>('status'),
    tree: (): Promise<SourceTree> =>
      bridge ? local('tree') : ask(websiteSourceRequests.tree, place),
    file: (path: string, revision: string): Promise<SourceFile> =>
      bridge
        ? local('file', { path })
        : ask(websiteSourceRequests.file, { ...place, body: { path, revision } }),
    search: (query: string): Promise<SourceSearch> =>
      bridge
        ? local('search', { query })
        : (ask(websiteSourceRequests.search, {
            ...place,
            body: { query },
          }) as Promise<SourceSearch>),
    get: (address: string, update: boolean) =>
      local<WebsiteSourceStatus>('get', { address, update }),
    reveal: () => local('reveal'),
  };
}
