import { useEffect, useEffectEvent } from 'react';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';

export type WebsiteRequest = { id: string; orgId: string };

/** Outlives the workbench, which starts afresh with every workspace. */
const handled = new WeakSet<WebsiteRequest>();

/** Selects the website that the window asks for, once, as soon as the workspace lists it. */
export function useWebsiteRequest(
  request: WebsiteRequest | undefined,
  orgId: string,
  data: WorkspaceSnapshot,
  select: (siteId: string) => void,
) {
  const onRequest = useEffectEvent(select);
  useEffect(() => {
    if (!request || handled.has(request) || request.orgId !== orgId) return;
    if (!data.sites.some(({ id }) => id === request.id)) return;
    handled.add(request);
    onRequest(request.id);
  }, [request, orgId, data]);
}
