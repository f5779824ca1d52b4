import { useEffect, useEffectEvent, useRef } from 'react';
import { actionRequests, filled, managesWorkspace } from '../../shared/cloud/index.ts';
import { isObject } from '../../shared/parsed.ts';
import { forgetAskedForWork, noteAskedForWork, onChange, onReturn } from '../cloud/index.ts';
import type { WindowState, WindowStore } from '../window/index.ts';

const TICK_EVERY = 15_000;
/** For whoever sits before a window without websites, and was just told that they may see one. */
const LOOK_EVERY = 4000;
/** For everybody: they may have been removed, or signed out from elsewhere, and what they left open shows it for no longer. */
const LOOK_AT_LEAST_EVERY = 5 * 60_000;

/**
 * Lets the main process take up waiting tasks, in each workspace in turn: regularly, at once when Actions have changed
 * here, and when a reply has ended. What running ones have asked comes at once, so there must be somebody to show it.
 */
export function useTaskTick(state: WindowState, isShown: boolean) {
  const { user, orgId, busy } = state;
  const userId = isShown ? user?.id : undefined;
  const ticker = useRef<() => void>(undefined);
  const places = useEffectEvent(() => placesOf(state));

  useEffect(() => {
    const bridge = window.trellane;
    if (!bridge || !userId) return;
    const end = new AbortController();
    let isRunning = false;
    let isAskedAgain = false;
    async function tick() {
      if (isRunning || end.signal.aborted) return;
      isRunning = true;
      isAskedAgain = false;
      for (const place of places()) {
        const note = (failure?: unknown) => {
          if (!end.signal.aborted) noteAskedForWork(place.orgId, failure);
        };
        // What fails is tried again by the next tick, and keeps nobody else waiting.
        await bridge
          ?.workflow({ ...place, action: 'tick' })
          .then((answer) => (isBusy(answer) ? undefined : note()), note);
        if (end.signal.aborted) return;
      }
      isRunning = false;
      if (isAskedAgain) tick();
    }
    ticker.current = () => {
      isAskedAgain = true;
      tick();
    };
    const timer = setInterval(tick, TICK_EVERY);
    return () => {
      clearInterval(timer);
      end.abort();
      ticker.current = undefined;
      forgetAskedForWork();
    };
  }, [userId]);

  // What the person has just asked for goes first.
  useEffect(() => {
    if (userId && orgId && !busy) ticker.current?.();
  }, [userId, orgId, busy]);

  // While the service was away, nobody could be given anything.
  useEffect(() => onReturn(() => ticker.current?.()), []);

  useEffect(() => {
    if (!orgId) return;
    const { path } = filled(actionRequests.list, { org: orgId, query: {} });
    return onChange(path, () => ticker.current?.());
  }, [orgId]);
}

/** The computer is at work, and has asked for no more. */
const isBusy = (answer: unknown) => isObject(answer) && answer.busy === true;

/** The workspace on screen first. One that is only shared with the person is asked for each of its websites. */
function placesOf({ workspaces, orgId, readyOrg, data }: WindowState) {
  const shown = workspaces.filter(({ id }) => id === orgId);
  const others = workspaces.filter(({ id }) => id !== orgId);
  return [...shown, ...others].flatMap(({ id }): { orgId: string; siteId?: string }[] =>
    id === readyOrg && data.shared
      ? data.sites
          .map((site) => site.id)
          .sort()
          .map((siteId) => ({ orgId: id, siteId }))
      : [{ orgId: id }],
  );
}

/**
 * Reads anew what can have changed while the service was away or the person elsewhere, for example in the web console,
 * and what could not be read before. Whom others let see websites is shown each of them soon.
 */
export function useForegroundRefresh(
  store: WindowStore,
  { user, orgId, error, data }: WindowState,
  refreshProvider: () => Promise<void>,
) {
  const isSignedIn = Boolean(user);
  const isHere = window.trellane !== undefined;
  const isUpToDate = orgId !== '' && !error;
  const isGivenAccess = data.shared || !managesWorkspace(data);
  const looksOften = isHere && (!isUpToDate || isGivenAccess);
  const often = isUpToDate && data.awaits_access ? LOOK_EVERY : TICK_EVERY;
  const every = looksOften ? often : LOOK_AT_LEAST_EVERY;

  const updateWorkspaces = useEffectEvent(async () => {
    if (document.hidden || store.getState().busy) return;
    await store.refreshWorkspaces().catch(() => {});
    await store.refresh({ silent: true });
  });

  useEffect(() => onReturn(() => store.refresh()), [store]);

  useEffect(() => {
    if (!isSignedIn) return;
    let isUpdating = false;
    async function update() {
      if (isUpdating) return;
      isUpdating = true;
      await updateWorkspaces();
      isUpdating = false;
    }
    const timer = setInterval(update, every);
    const onForeground = () => {
      refreshProvider().catch(() => {});
      update();
    };
    if (isHere) window.addEventListener('focus', onForeground);
    document.addEventListener('visibilitychange', onForeground);
    return () => {
      window.removeEventListener('focus', onForeground);
      document.removeEventListener('visibilitychange', onForeground);
      clearInterval(timer);
    };
  }, [isSignedIn, isHere, every, refreshProvider]);
}
