import { useEffect, useEffectEvent, useRef } from 'react';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';

export type WebsiteRequest = { id: string; orgId: string };

/** Selects the website that the window asks for, once, as soon as the workspace lists it. */
export function useWebsiteRequest(
  request: WebsiteRequest | undefined,
  orgId: string,
  data: WorkspaceSnapshot,
  select: (siteId: string) => void,
) {
  const handled = useRef<WebsiteRequest>(undefined);
  const onRequest = useEffectEvent(select);
  useEffect(() => {
    if (!request || request === handled.current || request.orgId !== orgId) return;
    if (!data.sites.some(({ id }) => id === request.id)) return;
    handled.current = request;
    onRequest(request.id);
  }, [request, orgId, data]);
}
