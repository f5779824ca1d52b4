/*
 * Holds, outside React, where the update notice stands, so that the card, the status bar and the
 * message fields share one answer. Changes go through one function that swaps the object and tells
 * the listeners. The version docked by the person also goes to localStorage and is read back on
 * loading; the rest lasts only as long as the page. Versions are stored instead of flags, so a
 * decision about one update does not carry over to the next.
 */
import { useEffect } from 'react';
import type { UpdateState } from '../../shared/bridge/index.ts';
import { useStore } from '../window/index.ts';

const STORAGE_KEY = 'trellane.updateNotice.docked';
const NOTICE_STATUSES = ['available', 'downloading', 'verifying', 'ready', 'manual', 'error'];
const QUIET_STATUSES = ['available', 'downloading', 'verifying'];

/** Where the update notice stands: as a card, or docked, which is a small button only. */
interface Presentation {
  dockedVersion: string | null;
  openedVersion: string | null;
  /** Docked for lack of room. */
  autoDockedVersion: string | null;
  statusbars: number;
  /** Rises with every composer that comes or goes. */
  composerChanges: number;
  /** Who takes the keyboard's focus next. */
  focus: null | 'card' | 'indicator';
}

type VersionState = UpdateState & { version: string };

/**
 * Also narrows the type: whoever passes this check can rely on a version.
 */
export const noticeVisible = (state: UpdateState | undefined): state is VersionState =>
  Boolean(state?.version) && NOTICE_STATUSES.includes(state?.status ?? '');

export const isQuiet = (status: UpdateState['status']) => QUIET_STATUSES.includes(status);

let presentation: Presentation = {
  dockedVersion: stored(),
  openedVersion: null,
  autoDockedVersion: null,
  statusbars: 0,
  composerChanges: 0,
  focus: null,
};
const listeners = new Set<() => void>();

const store = {
  getState: () => presentation,
  subscribe(listener: () => void) {
    listeners.add(listener);
    return () => {
      listeners.delete(listener);
    };
  },
};
export const useNoticePresentation = () => useStore(store);

function change(fields: Partial<Presentation>) {
  presentation = { ...presentation, ...fields };
  for (const listener of listeners) listener();
}

/**
 * The person's opening outranks the rest. If 2.1.0 was opened, it stays a card even while
 * downloading. Otherwise it is docked while downloading, and once ready it is a card, unless 2.1.0
 * was docked before.
 */
export function isDocked(shown: Presentation, { version, status }: VersionState): boolean {
  if (shown.openedVersion === version) return false;
  return isQuiet(status) || [shown.dockedVersion, shown.autoDockedVersion].includes(version);
}

/**
 * Without `remembers` the docked version stays as it was, so the notice is docked only as long as
 * its status is quiet and may come up as a card afterwards.
 */
export function dockNotice(version: string, { movesFocus = true, remembers = true } = {}) {
  if (remembers) remember(version);
  change({
    ...(remembers && { dockedVersion: version }),
    openedVersion: null,
    focus: movesFocus ? 'indicator' : null,
  });
}

/**
 * An automatic docking of the same version is not erased, only outranked by openedVersion. It
 * counts again once the card is docked.
 */
export function openNotice(version: string, { movesFocus = true } = {}) {
  remember(null);
  change({
    dockedVersion: null,
    openedVersion: version,
    focus: movesFocus ? 'card' : null,
  });
}

export function autoDockNotice(version: string) {
  // The placement may ask for this at every change of size, and listeners need to hear it only
  // once.
  if (presentation.autoDockedVersion !== version) change({ autoDockedVersion: version });
}

/** True for the one that was meant, and only once. */
export function takeFocus(target: 'card' | 'indicator'): boolean {
  // The request is used up here, so that a later render does not pull the focus back.
  if (presentation.focus !== target) return false;
  change({ focus: null });
  return true;
}

/** A status bar has room for the docked notice. */
export function useStatusbarSlot() {
  useEffect(() => {
    change({ statusbars: presentation.statusbars + 1 });
    return () => change({ statusbars: Math.max(0, presentation.statusbars - 1) });
  }, []);
}

/** The card never stands over a message field by itself. */
export function useComposerSlot() {
  useEffect(() => {
    // Counts up on mounting and on unmounting alike, as the placement has to measure again in both
    // cases.
    const changed = () => change({ composerChanges: presentation.composerChanges + 1 });
    changed();
    return changed;
  }, []);
}

/**
 * Runs while the module loads, for the first presentation, so STORAGE_KEY has to be declared above
 * that. Storage that cannot be read counts as nothing docked.
 */
function stored(): string | null {
  try {
    return localStorage.getItem(STORAGE_KEY);
  } catch {
    return null;
  }
}

/**
 * A failed write is passed over: the docking then holds in memory until the page is loaded again.
 */
function remember(version: string | null) {
  try {
    if (version === null) localStorage.removeItem(STORAGE_KEY);
    else localStorage.setItem(STORAGE_KEY, version);
  } catch {}
}
