import { useEffect, useEffectEvent } from 'react';
import { actionRequests, filled, managesWorkspace } from '../../shared/cloud/index.ts';
import { onChange, onReturn } from '../cloud/index.ts';
import type { WindowState, WindowStore } from '../window/index.ts';

const TICK_EVERY = 15_000;
/** For whoever sits before a window without websites, and was just told that they may see one. */
const LOOK_EVERY = 4000;

/**
 * Lets the main process take up waiting tasks, unless a reply is at work there: regularly, and at once when Actions have
 * changed here. What running ones have asked comes at once, so there must be somebody to show it.
 */
export function useTaskTick({ user, orgId, busy, data }: WindowState, isShown: boolean) {
  const userId = user?.id;
  const sharedSites = data.shared
    ? data.sites
        .map(({ id }) => id)
        .sort()
        .join(',')
    : undefined;
  useEffect(() => {
    const bridge = window.trellane;
    if (!bridge || !userId || !orgId || !isShown) return;
    let isRunning = false;
    let isAskedAgain = false;
    async function tick() {
      if (isRunning) return;
      isRunning = true;
      isAskedAgain = false;
      const scopes =
        sharedSites === undefined
          ? [{}]
          : sharedSites
              .split(',')
              .filter(Boolean)
              .map((siteId) => ({ siteId }));
      // What fails is tried again by the next tick, and keeps no other website waiting.
      for (const scope of scopes)
        await bridge?.workflow({ orgId, ...scope, action: 'tick' }).catch(() => {});
      isRunning = false;
      if (isAskedAgain) tick();
    }
    // What the person has just asked for goes first.
    if (!busy) tick();
    const timer = setInterval(tick, TICK_EVERY);
    const { path } = filled(actionRequests.list, { org: orgId, query: {} });
    const end = onChange(path, () => {
      isAskedAgain = true;
      tick();
    });
    return () => {
      clearInterval(timer);
      end();
    };
  }, [userId, orgId, busy, isShown, sharedSites]);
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
  const isActive = Boolean(window.trellane && user);
  const isUpToDate = orgId !== '' && !error;
  const isGivenAccess = data.shared || !managesWorkspace(data);
  const looksAgain = !isUpToDate || isGivenAccess;
  const every = isUpToDate && data.awaits_access ? LOOK_EVERY : TICK_EVERY;

  const updateWorkspaces = useEffectEvent(async () => {
    if (document.hidden || store.getState().busy) return;
    await store.refreshWorkspaces().catch(() => {});
    await store.refresh({ silent: true });
  });

  useEffect(() => onReturn(() => store.refresh()), [store]);

  useEffect(() => {
    if (!isActive) return;
    let isUpdating = false;
    async function update() {
      if (isUpdating) return;
      isUpdating = true;
      await updateWorkspaces();
      isUpdating = false;
    }
    const onForeground = () => {
      refreshProvider().catch(() => {});
      update();
    };
    window.addEventListener('focus', onForeground);
    document.addEventListener('visibilitychange', onForeground);
    const timer = looksAgain ? setInterval(update, every) : undefined;
    return () => {
      window.removeEventListener('focus', onForeground);
      document.removeEventListener('visibilitychange', onForeground);
      clearInterval(timer);
    };
  }, [isActive, looksAgain, every, refreshProvider]);
}
