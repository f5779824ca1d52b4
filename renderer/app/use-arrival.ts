/*
 * Receives a person who has signed in: refreshes their workspaces, follows a registration handoff
 * to its workspace and website, and opens the get-started page where it is due. A new user or
 * session epoch starts this, and so does the return of the service while the workspaces are not
 * loaded. Two further effects wait until the workspace on screen is ready: one acknowledges the
 * handoff, the other leads to get-started if the workspace is still empty. Both need the
 * window.trellane bridge and do nothing without it.
 */
import { useEffect, useEffectEvent, useRef } from 'react';
import { editsWorkspace, type RegistrationHandoff } from '../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../shared/errors/index.ts';
import { onReturn, service } from '../cloud/index.ts';
import type { Route } from '../routes/index.ts';
import type { WindowState, WindowStore } from '../window/index.ts';
import type { WebsiteRequest } from '../workbench/index.ts';

type ArrivalOptions = {
  store: WindowStore;
  state: WindowState;
  route: Route;
  replaceRoute: (route: Route) => void;
  requestWebsite: (request: WebsiteRequest) => void;
  refreshProvider: () => Promise<void>;
};

/** Leads a person who has just signed in to their workspace, or where a link from the browser sends them. */
export function useArrival(options: ArrivalOptions) {
  const { state, route } = options;
  const { user, sessionEpoch, orgId, readyOrg, data } = state;
  // Starts with whoever is signed in at the first render, so that opening the window is no change
  // of person. Signing out does not clear it: if A leaves and B signs in, B is still compared with
  // A.
  const former = useRef(user?.id);

  const arrive = useEffectEvent(async () => {
    const { store, replaceRoute, requestWebsite } = options;
    try {
      // A handoff that can't be read is reported in there and comes back as undefined, so the
      // workspaces are refreshed all the same.
      const handoff = await readHandoff(store);
      await store.refreshWorkspaces(handoff?.workspaceId);
      if (!handoff) return;
      if (handoff.siteId) requestWebsite({ id: handoff.siteId, orgId: handoff.workspaceId });
      replaceRoute({ page: 'get-started' });
    } catch (failure) {
      store.fail(cloudErrorMessage(failure));
    }
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new session of the same person arrives again
  useEffect(() => {
    if (!user) return;
    // The address may name something of the former person's, who was asked to leave for this one.
    if (window.trellane && former.current && former.current !== user.id)
      options.replaceRoute({ page: 'chat' });
    former.current = user.id;
    arrive();
    options.refreshProvider().catch(() => {});
    window.trellane?.updates({ action: 'refresh' }).catch(() => {});
  }, [user, sessionEpoch]);

  useEffect(
    () =>
      onReturn(() => {
        // Read from the store at the moment of the return: the effect depends on the store alone,
        // so the rendered state that it closed over may be old.
        const { user, workspacesLoaded } = options.store.getState();
        if (user && !workspacesLoaded) arrive();
      }),
    [options.store],
  );

  // While a switch from one workspace to another is under way, readyOrg still differs from orgId,
  // and nothing is acknowledged yet.
  const isThere = route.page === 'get-started' && Boolean(user && orgId) && readyOrg === orgId;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same place for another person counts anew
  useEffect(() => {
    if (!isThere || !window.trellane) return;
    acknowledge(orgId).catch((failure) => options.store.fail(cloudErrorMessage(failure)));
  }, [isThere, user, orgId]);

  const leadToGetStarted = useEffectEvent(() => {
    if (!window.trellane || !user || route.page !== 'chat' || !isNewWorkspace(state)) return;
    const key = `trellane:onboarding-opened:${user.id}:${orgId}`;
    try {
      if (localStorage.getItem(key)) return;
      localStorage.setItem(key, '1');
    } catch {
      // Where storage fails, the visit can't be remembered, and the person would be led away from
      // the chat again and again; so they are not led at all.
      return;
    }
    options.replaceRoute({ page: 'get-started' });
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: each snapshot is looked at once
  useEffect(() => leadToGetStarted(), [data, readyOrg]);
}

async function readHandoff(store: WindowStore) {
  try {
    const answer = await window.trellane?.registration('landing');
    return (answer ?? undefined) as RegistrationHandoff | undefined;
  } catch (failure) {
    await service.ask();
    store.fail(cloudErrorMessage(failure));
  }
}

async function acknowledge(orgId: string) {
  const handoff = (await window.trellane?.registration('landing')) as RegistrationHandoff | null;
  // A handoff for another workspace than the one on screen stays unacknowledged.
  if (handoff?.workspaceId === orgId && !handoff.acknowledged)
    await window.trellane?.registration('acknowledge');
}

/**
 * Two empty ids would be equal too, so the first condition keeps a window without a workspace from
 * counting as a new one.
 */
const isNewWorkspace = ({ orgId, readyOrg, data }: WindowState) =>
  readyOrg !== '' &&
  readyOrg === orgId &&
  data.sites.length === 0 &&
  !data.awaits_access &&
  data.chats.length === 0 &&
  editsWorkspace(data);
