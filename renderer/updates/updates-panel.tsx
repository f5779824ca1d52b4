/*
 * Shows which version the app runs, its channel and where its update stands, and sends what a
 * person presses to the main process. State flows one way: `useUpdateState` hears it from the
 * bridge and `KnownState` passes it down, while the controls send their wishes through `request`,
 * which drops the answer. What is on screen therefore changes with the next update event, not with
 * the press. The channel is the exception, being a workspace setting that `useReleaseChannel`
 * reads from the cloud and changes there.
 */
import { RefreshCw } from 'lucide-react';
import { type ReactNode, useId } from 'react';
import type { UpdateRequest, UpdateState } from '../../shared/bridge/index.ts';
import { cloudErrorMessage, diskIsFull } from '../../shared/errors/index.ts';
import {
  Button,
  Failure,
  formatDateTime,
  Label,
  Section,
  SelectField,
  Switch,
} from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOperation } from '../window/index.ts';
import { channelText, updateErrorText, updateStatusText } from './texts.ts';
import { useReleaseChannel } from './use-release-channel.ts';
import { useUpdateState } from './use-update-state.ts';

/** The app's version, and how it gets the next one. */
export function UpdatesPanel({ orgId }: { orgId: string }) {
  const t = useT();
  // Stays undefined without a bridge, as in a plain browser, and also until the first answer;
  // `window.trellane` then decides which of the two texts is shown.
  const state = useUpdateState();
  return (
    <Section
      aria-label={t('settings.UpdatesPanelAppUpdates')}
      title={t('settings.UpdatesPanelAppUpdates')}
    >
      {state ? (
        <KnownState state={state} orgId={orgId} />
      ) : (
        <p role="status" className="text-muted">
          {t(
            window.trellane
              ? 'settings.UpdatesPanelLoadingUpdateStatus'
              : 'settings.UpdatesPanelUpdatesAreManagedInsideTheTrellane',
          )}
        </p>
      )}
    </Section>
  );
}

function KnownState({ state, orgId }: { state: UpdateState; orgId: string }) {
  const t = useT();
  // `failure` comes from a request started by the buttons below and goes before `state.error`,
  // which is shown only when there is no such failure.
  const { isBusy, failure, operate } = useOperation();
  const { status, lastCheckedAt } = state;
  const isChecking = status === 'checking';
  // Spins the icon and blocks another check during a check as well as a download; only a check
  // also changes the button's words.
  const isWorking = isChecking || status === 'downloading';
  // One sentence serves all three actions, so a failed check, install or download page reads the
  // same.
  const act = (action: 'check' | 'install' | 'open-download') =>
    operate(() => request({ action }, t('settings.UpdatesPanelTheUpdateCouldNotStartFinish')));

  return (
    <>
      <dl className="flex flex-col gap-3">
        <Detail name={t('settings.UpdatesPanelVersion')}>{state.appVersion}</Detail>
        <ReleaseChannel state={state} orgId={orgId} />
        <Detail name={t('settings.UpdatesPanelStatus')}>
          <span role="status">{updateStatusText(state)}</span>
        </Detail>
        {status !== 'idle' && lastCheckedAt && (
          <Detail name={t('settings.UpdatesPanelLastChecked')}>
            {formatDateTime(lastCheckedAt)}
          </Detail>
        )}
      </dl>
      <div className="flex flex-wrap gap-2">
        <Button
          variant="outline"
          disabled={isBusy || isWorking || status === 'disabled'}
          onClick={() => act('check')}
        >
          <RefreshCw className={isWorking ? 'animate-spin' : undefined} />
          {t(isChecking ? 'settings.UpdatesPanelChecking' : 'settings.UpdatesPanelCheckForUpdates')}
        </Button>
        {status === 'ready' && (
          <Button disabled={isBusy} onClick={() => act('install')}>
            {t('settings.UpdatesPanelRestartToUpdate')}
          </Button>
        )}
        {status === 'manual' && (
          <Button disabled={isBusy} onClick={() => act('open-download')}>
            {t('settings.UpdatesPanelDownload')}
          </Button>
        )}
      </div>
      <AutomaticInstall state={state} />
      <Failure text={failure || (state.error && updateErrorText(state.error))} />
    </>
  );
}

function ReleaseChannel({ state, orgId }: { state: UpdateState; orgId: string }) {
  const t = useT();
  // `channel` already reads 'stable' while the workspace is unknown, so it is believed only once
  // `workspace` is there. Until then the app's own `state.channel` is shown.
  const { workspace, channel, canChoose, choose, isSaving, failure } = useReleaseChannel(orgId);
  // Either note may be missing, and `filter` removes the false or undefined entries. For a manager
  // whose workspace is on 'stable' while this app's state still says 'team', both remain and are
  // joined by a space.
  const notes = [
    canChoose && t('common.UpdatesPanelEveryoneInTemplate32', { value1: workspace?.name ?? '' }),
    workspace &&
      channel === 'stable' &&
      state.channel === 'team' &&
      t('common.workspacechannelThisMacStillGetsBetaThrough'),
  ].filter(Boolean);
  return (
    <Detail name={t('settings.UpdatesPanelChannel')}>
      {canChoose ? (
        <SelectField
          label={<span className="sr-only">{t('settings.UpdatesPanelChannel')}</span>}
          value={channel}
          disabled={isSaving}
          options={[
            { value: 'beta', label: t('settings.UpdatesPanelBeta') },
            { value: 'stable', label: t('settings.UpdatesPanelStable') },
          ]}
          onValueChange={(next) => choose(next === 'beta' ? 'beta' : 'stable')}
        />
      ) : (
        channelText(workspace ? channel : state.channel)
      )}
      {notes.length > 0 && <p className="text-muted text-small">{notes.join(' ')}</p>}
      <Failure text={failure} />
    </Detail>
  );
}

function AutomaticInstall({ state }: { state: UpdateState }) {
  const t = useT();
  // Ties the label and the explaining note to the switch, for assistive technology.
  const id = useId();
  const { isBusy, failure, operate } = useOperation();
  // Nothing is set locally: the switch shows `state.autoInstall`, so it follows what the main
  // process reports.
  const save = (enabled: boolean) =>
    operate(() =>
      request(
        { action: 'set-auto-install', enabled },
        t('settings.UpdatesPanelThisSettingCouldNotBeSaved'),
      ),
    );
  return (
    <div className="settings-row">
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <Label htmlFor={id}>{t('settings.UpdatesPanelInstallUpdatesAutomatically')}</Label>
        <p id={`${id}-note`} className="text-muted text-small">
          {t('settings.UpdatesPanelTrellaneDownloadsUpdatesInTheBackground')}
          {!state.autoInstall &&
            state.installsOnQuit &&
            ` ${t('settings.updateStillInstalls', { version: state.installsOnQuit })}`}
        </p>
        <Failure text={failure} />
      </div>
      <Switch
        id={id}
        aria-describedby={`${id}-note`}
        checked={state.autoInstall}
        disabled={isBusy || state.status === 'disabled'}
        onCheckedChange={save}
      />
    </div>
  );
}

const Detail = ({ name, children }: { name: string; children: ReactNode }) => (
  <div className="settings-row">
    <dt className="flex-1">{name}</dt>
    <dd className="flex min-w-0 flex-col gap-1 text-strong">{children}</dd>
  </div>
);

/** The main process's own reason stays there: the page says what can be done about it. */
async function request(update: UpdateRequest, sentence: string) {
  // Awaited inside the `try`, since a rejected promise that was merely returned would get past the
  // `catch`.
  try {
    await window.trellane?.updates(update);
  } catch (failure) {
    // A full disk is something a person can act on, so that message passes unchanged; any other
    // failure becomes the caller's sentence.
    throw new Error(cloudErrorMessage(failure) === diskIsFull ? diskIsFull : sentence);
  }
}
