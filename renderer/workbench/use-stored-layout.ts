import { useEffect } from 'react';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { handWordsOn } from '../chat/index.tsx';
import { unchangedParts } from '../cloud/index.ts';
import { t } from '../language/index.ts';
import { keepWords, keptWords, usePerson, useStore, useWorkspace } from '../window/index.ts';
import { GENERAL, layoutKey, restoreLayout, syncChatTitles } from './layout/index.ts';
import { focusActiveSurface, restoreFocus } from './tab-focus.ts';
import type { WorkbenchStore } from './workbench-store.ts';

/**
 * The person's layout of this workspace. It is read once the first snapshot is there, checked against
 * every later one, and written after every change.
 */
export function useStoredLayout(workbench: WorkbenchStore) {
  const { id: personId } = usePerson();
  const { orgId, data, ready } = useWorkspace();
  const key = layoutKey(personId, orgId);
  const { layout, hydrated } = useStore(workbench);

  useEffect(() => {
    // The snapshot is the workspace's own: what it does not list is gone.
    if (!ready) return;
    const known = workbench.getState();
    const text = known.hydrated ? JSON.stringify(known.layout) : readStored(key, workbench.say);
    let hasWords = false;
    const fitted = fittedTo(data, text, (words) => {
      const isAny = handWordsOn({ personId, orgId }, words);
      hasWords ||= isAny;
      return isAny;
    });
    workbench.change({ layout: unchangedParts(known.layout, fitted), hydrated: true });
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
      if (isKept) localStorage.removeItem(key);
      else workbench.say(t('common.WorkbenchLayoutCouldNotBeSavedYour'));
    });
  }, [layout, hydrated, key, workbench]);
}

function readStored(key: string, onNotice: (notice: string) => void) {
  try {
    // Earlier versions kept it there.
    return keptWords(key) || localStorage.getItem(key);
  } catch {
    onNotice(t('common.WorkbenchLayoutSavingIsUnavailableInThis'));
  }
}

function fittedTo(
  { sites, chats, skills }: WorkspaceSnapshot,
  text: string | null | undefined,
  handOn: Parameters<typeof restoreLayout>[4],
) {
  const layout = restoreLayout(
    text,
    new Set(sites.map(({ id }) => id)),
    new Map(chats.map(({ id, site_id }) => [id, site_id ?? GENERAL])),
    new Set(skills.map(({ id }) => id)),
    handOn,
  );
  return syncChatTitles(layout, new Map(chats.map(({ id, title }) => [id, title])));
}
