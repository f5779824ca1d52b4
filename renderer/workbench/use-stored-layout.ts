import { useEffect, useRef } from 'react';
import type { Chat, WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { handWordsOn, leaveWebsite, waitingPlace } from '../chat/index.tsx';
import { unchangedParts } from '../cloud/index.ts';
import { t } from '../language/index.ts';
import {
  keepsWords,
  keepWords,
  keptWords,
  usePerson,
  useStore,
  useWorkspace,
} from '../window/index.ts';
import {
  GENERAL,
  layoutKey,
  restoreLayout,
  syncChatTitles,
  tabsOf,
  type WorkbenchLayout,
} from './layout/index.ts';
import { focusActiveSurface, restoreFocus } from './tab-focus.ts';
import type { WorkbenchStore } from './workbench-store.ts';

/** What the workspace had when the person last saw it. */
type Listed = {
  chats: readonly Pick<Chat, 'id' | 'site_id'>[];
  sites: readonly { id: string }[];
};

/**
 * The person's layout of this workspace. It is read once the first snapshot is there, checked against
 * every later one, and written after every change.
 */
export function useStoredLayout(workbench: WorkbenchStore) {
  const { id: personId } = usePerson();
  const { orgId, data, ready } = useWorkspace();
  const key = layoutKey(personId, orgId);
  const { layout, hydrated } = useStore(workbench);
  const before = useRef<Listed>(undefined);

  useEffect(() => {
    // The snapshot is the workspace's own: what it does not list is gone.
    if (!ready) return;
    const known = workbench.getState();
    if (!known.hydrated && !keepsWords())
      workbench.say(t('common.WorkbenchLayoutSavingIsUnavailableInThis'));
    const text = known.hydrated ? JSON.stringify(known.layout) : keptWords(key);
    let hasWords = false;
    const restored = restoredFor(data, text, (words) => {
      const isAny = handWordsOn({ personId, orgId }, words);
      hasWords ||= isAny;
      return isAny;
    });
    const fitted = syncChatTitles(
      restored,
      new Map(data.chats.map(({ id, title }) => [id, title])),
    );
    // Some may have gone while the app was closed.
    const listed = `${key}:listed`;
    before.current ??= JSON.parse(keptWords(listed) || '{"chats":[],"sites":[]}') as Listed;
    const layout = known.hydrated ? known.layout : restoredFor(before.current, text);
    const place = leaveWords({ personId, orgId }, { before: before.current, now: data, layout });
    before.current = {
      chats: data.chats.map(({ id, site_id }) => ({ id, site_id })),
      sites: data.sites.map(({ id }) => ({ id })),
    };
    void keepWords(listed, JSON.stringify(before.current));
    workbench.change({ layout: unchangedParts(known.layout, fitted), hydrated: true });
    if (place) workbench.say(t('chat.wordsWait', { place }));
    if (!hasWords) return;
    workbench.say(t('chat.wordsHandedOn'));
    // Whoever was writing goes on.
    workbench.focusAfterChange((layout) =>
      restoreFocus(document.activeElement, layout, focusActiveSurface),
    );
  }, [ready, data, key, personId, orgId, workbench]);

  useEffect(() => {
    if (!hydrated) return;
    // The words of a new conversation are found by its tab.
    void keepWords(key, JSON.stringify(layout)).then((isKept) => {
      if (!isKept) workbench.say(t('common.WorkbenchLayoutCouldNotBeSavedYour'));
    });
  }, [layout, hydrated, key, workbench]);
}

/**
 * Conversations can go without a tab that would take up their words, and websites with all their tabs. Answers where the
 * next new conversation has what the person had written there.
 */
function leaveWords(
  person: { personId: string; orgId: string },
  { before, now, layout }: { before: Listed; now: WorkspaceSnapshot; layout: WorkbenchLayout },
): string | undefined {
  const chats = new Set(now.chats.map(({ id }) => id));
  const websites = new Map(now.sites.map(({ id, name }) => [id, name]));
  const general = t('common.InspectorGeneralWorkspace');
  const left = before.chats
    .filter(({ id }) => !chats.has(id))
    .flatMap(({ id, site_id }) => {
      const name = websites.get(site_id ?? '');
      const to = waitingPlace(name && site_id ? site_id : undefined);
      return handWordsOn(person, { from: id, to }) ? [name ?? general] : [];
    });
  const leftWebsites = before.sites.filter(({ id: siteId }) => {
    const view = layout.views[siteId];
    const tabIds = view ? tabsOf(view).flatMap(({ id, chatId }) => (chatId ? [] : [id])) : [];
    return !websites.has(siteId) && leaveWebsite(person, { siteId, tabIds });
  });
  return leftWebsites.length ? general : left[0];
}

const restoredFor = (
  { sites, chats, skills = [] }: Listed & Partial<Pick<WorkspaceSnapshot, 'skills'>>,
  text: string | null | undefined,
  handOn?: Parameters<typeof restoreLayout>[4],
) =>
  restoreLayout(
    text,
    new Set(sites.map(({ id }) => id)),
    new Map(chats.map(({ id, site_id }) => [id, site_id ?? GENERAL])),
    new Set(skills.map(({ id }) => id)),
    handOn,
  );
