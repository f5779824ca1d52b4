/*
 * Turns the state of an update into the words of its notice: title, sentence, docked form and
 * indicator label. Each function first sets apart the downloading case, then chooses by status.
 * Progress is brought into 0 to 100 and rounded, so 45.6 reads 46, 120 reads 100, and a missing or
 * non-finite value reads 0.
 */
import type { UpdateState } from '../../shared/bridge/index.ts';
import { ownedCopy, t } from '../language/index.ts';

/** In whole percent, whatever the updater has counted. */
export const progressOf = ({ progress }: UpdateState) =>
  Number.isFinite(progress) ? Math.round(Math.min(100, Math.max(0, progress ?? 0))) : 0;

/**
 * An available update already counts as downloading, so both statuses get the same words, at first
 * with 0 percent.
 */
const isDownloading = ({ status }: UpdateState) =>
  status === 'available' || status === 'downloading';

export function noticeTitle(state: UpdateState): string {
  if (isDownloading(state)) return t('common.UpdateToastDownloadingUpdate');
  switch (state.status) {
    case 'verifying':
      return t('common.UpdateToastPreparingUpdate');
    case 'error':
      return t('common.UpdateToastUpdatePaused');
    case 'manual':
      return t('common.UpdateToastUpdateAvailable');
    // Of the statuses that a notice is shown for, only 'ready' is left here.
    default:
      return t('common.UpdateToastReadyToUpdate');
  }
}

/** The whole notice in a few words, for its docked form. */
export const compactText = (state: UpdateState) =>
  isDownloading(state)
    ? t('common.UpdateToastDownloadingUpdateTemplate29', { value1: progressOf(state) })
    : `${noticeTitle(state)} · v${state.version}`;

/** Goes on behind the version. */
export function noticeSentence(state: UpdateState): string {
  if (isDownloading(state)) return t('common.isDownloading');
  switch (state.status) {
    case 'verifying':
      return t('common.UpdateToastIsDownloadedPreparingItForInstallation');
    case 'error':
      return t('common.UpdateToastCouldNotBeInstalledYouCan');
    case 'manual':
      return t('common.UpdateToastIsAvailableToDownloadInstallIt');
    default:
      // The field holds a version, not a flag: with 2.0.0 in it and 2.1.0 ready, the second text
      // is chosen.
      return t(
        state.installsOnQuit === state.version
          ? 'common.UpdateToastIsReadyRestartToUpdateNow'
          : 'common.UpdateToastIsReadyRestartToUpdateWhen',
      );
  }
}

/**
 * Here 'ready' is named and 'error' falls to the default, the reverse of noticeTitle. A new status
 * would thus read as paused here and as ready there.
 */
export function indicatorLabel(state: UpdateState): string {
  if (isDownloading(state))
    return t('common.updatenoticeUpdatingTemplate67', { value1: progressOf(state) });
  switch (state.status) {
    case 'verifying':
      return ownedCopy('Preparing update');
    case 'ready':
      return ownedCopy('Update ready');
    case 'manual':
      return ownedCopy('Update available');
    default:
      return ownedCopy('Update paused');
  }
}

/** Release notes without the heading that only repeats the dialog's title. */
export const notesBody = (notes: string) => notes.replace(/^\s*#[ \t]+[^\n]*\n*/, '');
