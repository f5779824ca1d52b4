import { useCallback, useEffect, useRef, useState } from 'react';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { t } from '../language/index.ts';
import {
  GENERAL,
  initialLayout,
  layoutKey,
  restoreLayout,
  syncChatTitles,
  type WorkbenchLayout,
} from './layout/index.ts';

type StoredLayoutOptions = {
  userId: string;
  orgId: string;
  data: WorkspaceSnapshot;
  /** The snapshot is the workspace's own: what it does not list is gone. */
  ready: boolean;
  onNotice: (notice: string) => void;
};

/**
 * The person's layout of this workspace. It is read once the first snapshot is there, checked against
 * every later one, and written after every change.
 */
export function useStoredLayout({ userId, orgId, data, ready, onNotice }: StoredLayoutOptions) {
  const key = layoutKey(userId, orgId);
  const [layout, setLayout] = useState(initialLayout);
  const [hydrated, setHydrated] = useState(false);
  // Two changes in one event must both count, so the latest record is not read from a rendering.
  const latest = useRef(layout);
  const isHydrated = useRef(false);

  const update = useCallback((change: (layout: WorkbenchLayout) => WorkbenchLayout) => {
    latest.current = change(latest.current);
    setLayout(latest.current);
  }, []);

  useEffect(() => {
    if (!ready) return;
    update((current) => {
      const text = isHydrated.current ? JSON.stringify(current) : readStored(key, onNotice);
      return fittedTo(data, text);
    });
    isHydrated.current = true;
    setHydrated(true);
  }, [ready, data, key, update, onNotice]);

  useEffect(() => {
    if (!hydrated) return;
    try {
      localStorage.setItem(key, JSON.stringify(layout));
    } catch {
      onNotice(t('common.WorkbenchLayoutCouldNotBeSavedYour'));
    }
  }, [layout, hydrated, key, onNotice]);

  return { layout, hydrated, update, current: useCallback(() => latest.current, []) };
}

function readStored(key: string, onNotice: (notice: string) => void) {
  try {
    return localStorage.getItem(key);
  } catch {
    onNotice(t('common.WorkbenchLayoutSavingIsUnavailableInThis'));
  }
}

function fittedTo({ sites, chats, skills }: WorkspaceSnapshot, text: string | null | undefined) {
  const layout = restoreLayout(
    text,
    new Set(sites.map(({ id }) => id)),
    new Map(chats.map(({ id, site_id }) => [id, site_id ?? GENERAL])),
    new Set(skills.map(({ id }) => id)),
  );
  return syncChatTitles(layout, new Map(chats.map(({ id, title }) => [id, title])));
}
