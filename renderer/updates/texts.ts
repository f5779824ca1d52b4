/*
 * Words the update state for places other than the notice: the channel's name, one sentence on the
 * status, and the sentence for a failure. An error is looked up by its whole text among the known
 * failures, and anything else is replaced by the unknown one, so raw messages do not reach the
 * screen.
 */
import type { UpdateState } from '../../shared/bridge/index.ts';
import { updateFailures } from '../../shared/updates.ts';
import { formatDateTime } from '../kit/index.ts';
import { ownedCopy, t } from '../language/index.ts';

/**
 * Four channels are told as two: 'beta' and 'team' share one name, 'clients' and 'stable' the
 * other.
 */
export const channelText = (channel: 'beta' | 'team' | 'clients' | 'stable') =>
  t(
    channel === 'beta' || channel === 'team'
      ? 'common.workspacechannelBeta'
      : 'common.workspacechannelStable',
  );

/** Where the update stands, in one sentence. */
export function updateStatusText(state: UpdateState): string {
  const version = state.version
    ? t('common.updatesVersionTemplate68', { value1: state.version })
    : t('common.updatesANewVersion');
  // Two forms of the same version: for 2.1.0, `version` is a translated phrase around it and
  // `thing` the bare number. Each has its own wording for when no version is known.
  const thing = state.version ?? t('common.updateThing');
  // Without a default, strict type checking rejects a new status until it has a sentence here.
  switch (state.status) {
    case 'disabled':
      return state.note
        ? ownedCopy(state.note)
        : t('common.updatesDevelopmentBuildUpdatesAreDisabled');
    case 'checking':
      return ownedCopy('Checking for updates…');
    case 'available':
      return t('common.updateAvailable', { version });
    case 'downloading':
      return t('common.updatesDownloadingTemplate69', {
        value1: thing,
        value2: state.progress ?? 0,
      });
    case 'verifying':
      return t('common.updatesPreparingTemplate70', { value1: thing });
    case 'ready':
      return t(
        state.installsOnQuit === state.version ? 'common.updateOnQuit' : 'common.updateReady',
        { version },
      );
    case 'manual':
      return t('common.updateManual', { version });
    // Tells only that updates are paused; the cause comes from updateErrorText.
    case 'error':
      return ownedCopy('Updates are paused. You can keep using Trellane.');
    case 'idle':
      return state.note ? ownedCopy(state.note) : latestText(state);
  }
}

/**
 * Without a time of the last check it cannot claim that this is the latest version.
 */
const latestText = ({ channel, lastCheckedAt }: UpdateState) =>
  lastCheckedAt
    ? t('common.updatesYouReOnTheLatestTemplate71', {
        value1: channelText(channel),
        value2: formatDateTime(lastCheckedAt),
      })
    : t('common.updatesNotCheckedYet');

/** The sentence for a failed update: only those that the app itself has written are shown. */
export const updateErrorText = (error: string | undefined) =>
  Object.values(updateFailures).find((text) => text === error) ?? updateFailures.unknown;
