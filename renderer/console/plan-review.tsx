/*
 * Shows the form that plans a recurring review and sends it to the cloud as one request. What is
 * typed lives in a draft, not in the component, and the draft ends when the plan is saved or
 * cancelled. Saving runs inside `operate`, which supplies the busy state and the failure text. The
 * caller learns of the end through `onClose` and takes the dialog away.
 */
import { scheduleRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Checkbox, FormDialog, Label, SelectField, TextField } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import {
  LeftDraft,
  useDraft,
  useOperation,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';

type Skill = ReturnType<typeof useWorkspace>['data']['skills'][number];
const CADENCES = ['daily', 'weekly', 'monthly'] as const;

/** Plans a review of several websites. Its computer is chosen later, in the app. */
export function PlanReview({
  skills,
  onClose,
}: {
  skills: readonly Skill[];
  /**
   * Receives the text that should outlive the dialog, or an empty string when there is nothing to
   * tell.
   */
  onClose: (failure: string) => void;
}) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const { isBusy, failure, operate } = useOperation();
  // The draft is named after the workspace, because the skill and website ids in it belong to that
  // workspace alone. The time zone starts as the browser's own, and the skill as the first one
  // offered.
  const draft = useDraft(`review:${orgId}`, () => ({
    skillId: skills[0]?.id ?? '',
    chosen: [] as readonly string[],
    cadence: 'daily' as (typeof CADENCES)[number],
    timezone: Intl.DateTimeFormat().resolvedOptions().timeZone,
  }));
  const { skillId, chosen, cadence, timezone } = draft.fields;

  const save = () =>
    operate(async () => {
      // Going through the workspace's websites drops ids that have left it since they were ticked,
      // and gives a fixed order. With websites a, b, c and a choice of c, a, x, the request holds
      // a, c.
      const siteIds = data.sites.map(({ id }) => id).filter((id) => chosen.includes(id));
      const body = { skillId, siteIds, cadence, timezone };
      const { ok, error } = await ask(scheduleRequests.plan, { org: orgId, body });
      // Throwing skips the steps below, so the draft is kept and the dialog stays open for another
      // try.
      if (!ok) throw new Error(error || t('common.WorkspacePanelsTheWebsiteCouldNotBeConnected'));
      // Discarded before the refresh: the plan is saved by now, and a refresh that fails must not
      // leave a draft that would plan it twice.
      draft.discard();
      await store.refresh();
      onClose('');
    }, t('common.WorkspacePanelsCouldNotSaveThisRecord'));

  return (
    <FormDialog
      title={ownedCopy('Plan a review')}
      description={ownedCopy('Choose a review skill and the websites it should cover.')}
      submit={t('common.WorkspacePanelsSavePausedSchedule')}
      working={t('common.WorkspacePanelsSaving')}
      cancel={t('common.WorkspacePanelsCancel')}
      isBusy={isBusy}
      failure={failure}
      onSubmit={save}
      onCancel={() => {
        // Cancelling throws the draft away and hands on the last failure. Closing the dialog in
        // another way keeps the draft and reports nothing.
        draft.discard();
        onClose(failure);
      }}
      onClose={() => onClose('')}
    >
      <LeftDraft draft={draft} />
      <SelectField
        label={t('common.WorkspacePanelsReviewSkill')}
        required
        value={skillId}
        options={skills.map(({ id, name, version }) => ({
          value: id,
          label: `${name} · v${version}`,
        }))}
        onValueChange={(next) => draft.edit({ skillId: next })}
      />
      <fieldset className="form-field">
        <legend>{t('common.WorkspacePanelsWebsites')}</legend>
        <div className="flex max-h-40 flex-col gap-2 overflow-auto">
          {data.sites.map(({ id, name }) => (
            <Label key={id} className="flex items-center gap-2">
              <Checkbox
                checked={chosen.includes(id)}
                onCheckedChange={(isChosen) =>
                  draft.edit({
                    chosen: isChosen ? [...chosen, id] : chosen.filter((other) => other !== id),
                  })
                }
              />
              {name}
            </Label>
          ))}
        </div>
      </fieldset>
      <SelectField
        label={t('common.WorkspacePanelsCadence')}
        value={cadence}
        options={CADENCES.map((value) => ({ value, label: t(CADENCE_LABELS[value]) }))}
        onValueChange={(next) => draft.edit({ cadence: next as typeof cadence })}
      />
      <TextField
        label={t('common.WorkspacePanelsTimezone')}
        required
        value={timezone}
        onChange={({ target }) => draft.edit({ timezone: target.value })}
      />
      <p className="text-muted text-small">
        {t('common.WorkspacePanelsThisScheduleWillBeSavedPaused')}
      </p>
    </FormDialog>
  );
}

/**
 * Every value of `CADENCES` needs a label here, or the lookup in the options fails the type check.
 */
const CADENCE_LABELS = {
  daily: 'common.WorkspacePanelsDaily',
  weekly: 'common.WorkspacePanelsWeekly',
  monthly: 'common.WorkspacePanelsMonthly',
} as const;
