import { useRef } from 'react';
import {
  actionRequests,
  CADENCES,
  scheduleRequests,
  skillRequests,
  type WorkflowSchedule,
} from '../../shared/cloud/index.ts';
import { ask, retryRequest, thisDevice, useRemote } from '../cloud/index.ts';
import {
  Button,
  DialogFooter,
  Failure,
  Form,
  Label,
  Modal,
  SelectField,
  Switch,
  TextField,
} from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { RunsLive } from '../websites/index.ts';
import { LeftDraft, useAi, useDraft, useOperation, useWorkspace } from '../window/index.ts';
import { localClock } from './schedule-dates.ts';
import { CADENCE_LABELS } from './schedule-row.tsx';

export type ScheduleTarget = WorkflowSchedule['target_kind'];

type ScheduleEditorProps = {
  kind: ScheduleTarget;
  schedule?: WorkflowSchedule;
  /** The website of the page, which then has no other to choose. */
  siteId: string | undefined;
  onClose: () => void;
  onSaved: (schedule: WorkflowSchedule) => void;
};

const ownZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;

/** What runs, where, and how often. */
export function ScheduleEditor({ kind, schedule, siteId, onClose, onSaved }: ScheduleEditorProps) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const ai = useAi();
  const thing = schedule?.id ?? `new ${kind} ${siteId ?? ''}`;
  const draft = useDraft(`schedule:${orgId}:${thing}`, () => {
    const opened = schedule?.next_due ? localClock(new Date(schedule.next_due)) : '';
    return {
      revision: schedule?.revision ?? 0,
      site: schedule?.site_id ?? siteId ?? '',
      target: schedule?.target_id ?? '',
      cadence: schedule?.cadence ?? ('weekly' as const),
      hours: String(schedule?.interval_hours ?? 24),
      opened,
      start: opened,
      // Without a computer it had to rest.
      enabled: schedule?.status !== 'paused' || !schedule.device_id,
    };
  });
  const { revision, site, target, cadence, hours, opened, start, enabled } = draft.fields;
  const { isBusy, failure, operate } = useOperation();
  const sent = useRef({});
  const choices = useChoices(kind, orgId, site);
  const selection = schedule?.selection ?? ai.selection;

  const save = () =>
    operate(async () => {
      const runs = schedule?.selection ?? (await ai.usable(selection));
      if (!runs) throw new Error(t('actions.projectSchedules39'));
      const deviceId = schedule?.device_id || (await thisDevice(orgId));
      const startAt = start && (!schedule || start !== opened) ? readClock(start) : undefined;
      const fields = {
        ...(schedule && { id: schedule.id }),
        revision,
        siteId: site,
        target: { kind, id: target },
        cadence,
        ...(cadence === 'custom' && { hours: Number(hours) }),
        timezone: schedule?.timezone ?? ownZone(),
        ...(startAt && { startAt }),
        deviceId,
        selection: runs,
        enabled,
      };
      const body = { ...fields, requestId: retryRequest(sent.current, fields) };
      const saved = await ask(scheduleRequests.save, { org: orgId, body });
      draft.saved();
      onSaved(saved.schedule);
    });

  const isNew = !schedule;
  const title = isNew
    ? t(kind === 'skill' ? 'actions.projectSchedules2' : 'actions.projectSchedules3')
    : t('actions.projectSchedules21');
  const websites = data.sites.filter(({ status }) => status !== 'disabled');
  const isEmpty = isNew && site && choices.value && !choices.value.length;
  // What it runs stays as it is, though it may be no choice for a new one while it is at work.
  const targets = schedule
    ? [{ value: schedule.target_id, label: schedule.title }]
    : (choices.value ?? []);
  return (
    <Modal title={title} busy={isBusy} onClose={onClose}>
      <Form isBusy={isBusy} onSubmit={save}>
        <LeftDraft draft={draft} />
        <SelectField
          label={t('actions.projectSchedules22')}
          value={site}
          disabled={!isNew || siteId !== undefined}
          options={websites.map(({ id, name }) => ({ value: id, label: name }))}
          onValueChange={(next) => draft.edit({ site: next, target: '' })}
        />
        <SelectField
          label={t(kind === 'skill' ? 'actions.projectSchedules6' : 'actions.projectSchedules7')}
          value={target}
          disabled={!isNew || !site}
          options={targets}
          onValueChange={(next) => draft.edit({ target: next })}
        />
        <Failure text={choices.error} retry={choices.reload} />
        {isEmpty && (
          <p className="text-muted text-small">
            {t('actions.projectSchedules70')}{' '}
            {t(kind === 'skill' ? 'actions.projectSchedules67' : 'actions.projectSchedules68')}{' '}
            {t('actions.projectSchedules69')}
          </p>
        )}
        <SelectField
          label={t('actions.projectSchedules23')}
          value={cadence}
          options={CADENCES.map((value) => ({ value, label: t(CADENCE_LABELS[value]) }))}
          onValueChange={(next) => draft.edit({ cadence: next as typeof cadence })}
        />
        {cadence === 'custom' && (
          <TextField
            label={t('actions.projectSchedules28')}
            type="number"
            min={1}
            max={8760}
            required
            value={hours}
            onChange={(event) => draft.edit({ hours: event.target.value })}
          />
        )}
        <TextField
          label={`${t('actions.projectSchedules61')} (${ownZone()})`}
          type="datetime-local"
          required={cadence === 'once'}
          value={start}
          onChange={(event) => draft.edit({ start: event.target.value })}
        />
        <p className="text-muted text-small">
          {t(
            cadence === 'once'
              ? 'actions.projectSchedules40'
              : isNew
                ? 'actions.projectSchedules41'
                : 'actions.scheduleIntervals',
          )}
        </p>
        <p className="text-muted text-small">
          {schedule?.device_name ?? t('actions.projectSchedules29')} ·{' '}
          {selection?.model ?? t('actions.projectSchedules30')}. {t('actions.projectSchedules65')}{' '}
          {selection?.provider === 'codex' && t('actions.codexAsksFirst')}
        </p>
        <Label className="flex items-center gap-2">
          <Switch checked={enabled} onCheckedChange={(next) => draft.edit({ enabled: next })} />
          {t('actions.projectSchedules31')}
        </Label>
        {kind === 'skill' && <RunsLive siteId={site} isOrder />}
        <Failure text={failure} />
        <DialogFooter>
          <Button
            variant="outline"
            onClick={() => {
              draft.discard();
              onClose();
            }}
          >
            {t('actions.projectSchedules34')}
          </Button>
          <Button type="submit" disabled={!site || !target || choices.error !== undefined}>
            {isBusy ? t('actions.projectSchedules32') : t('actions.projectSchedules33')}
          </Button>
        </DialogFooter>
      </Form>
    </Modal>
  );
}

/** A schedule as it is saved again. */
export const orderOf = (schedule: WorkflowSchedule) => ({
  id: schedule.id,
  revision: schedule.revision,
  siteId: schedule.site_id,
  target: { kind: schedule.target_kind, id: schedule.target_id },
  cadence: schedule.cadence,
  ...(schedule.cadence === 'custom' && { hours: schedule.interval_hours }),
  timezone: schedule.timezone,
  enabled: schedule.status === 'active',
});

/** The moment of a local date and time, which the clocks may have skipped. */
function readClock(value: string) {
  const moment = new Date(value);
  if (localClock(moment) !== value)
    throw new Error(
      'This local time does not exist because the clocks change. Choose another time.',
    );
  return moment.toISOString();
}

/** What may be scheduled for a website: its skills, or the Actions that people have written. */
function useChoices(kind: ScheduleTarget, org: string, site: string) {
  const input = { org, query: { siteId: site || undefined } };
  const { value, error, reload } = useRemote(
    kind === 'skill' ? skillRequests.library : actionRequests.list,
    input,
  );
  if (!value) return { error, reload };
  const choices =
    'skills' in value
      ? value.skills
          .filter(({ site_id, active }) => (site_id ? site_id === site : active))
          .map(({ id, name }) => ({ value: id, label: name }))
      : value.tasks
          .filter(({ site_id, origin, status }) => site_id === site && isRepeatable(origin, status))
          .map(({ id, title }) => ({ value: id, label: title }));
  return { value: choices, error, reload };
}

const isRepeatable = (origin: string, status: string) =>
  origin === 'human' && !['generating', 'in_progress', 'review_staging'].includes(status);
