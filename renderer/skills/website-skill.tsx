/*
 * Lets a person set how one website uses one skill, and saves that, with a run straight after if
 * wanted. The form starts from the website's binding and is held in a draft; fields change it
 * through `edit`, and what is shown is derived from it anew at each render. A save first settles
 * which computer and AI model do the work, if the schedule or a run needs them, then sends the
 * draft as one request, takes over the revision that comes back, and only then asks for the run.
 * The parent hears of success through `onSaved`.
 */
import { useId, useState } from 'react';
import type { AiSelection } from '../../shared/bridge/index.ts';
import {
  modelKey,
  type SiteSkillBinding,
  type SkillParameters,
  type SkillRelease,
  type SkillSchedule,
  SUGGESTED_CADENCES,
  skillRequests,
  type WorkflowSkill,
} from '../../shared/cloud/index.ts';
import { isObject, parsedJson } from '../../shared/parsed.ts';
import { readyAi } from '../chat/index.tsx';
import { ask, tellActionsChanged, thisDevice } from '../cloud/index.ts';
import {
  Button,
  DialogFooter,
  Failure,
  Label,
  LongText,
  Modal,
  SelectField,
  Switch,
  scheduleDate,
  TextareaField,
  TextField,
  WithAi,
} from '../kit/index.ts';
import { t, uiLabel, useT } from '../language/index.ts';
import { useAskedRun } from '../schedules/index.tsx';
import { thisComputer } from '../this-computer/index.ts';
import { LeftDraft, useAi, useDraft, useOperation } from '../window/index.ts';
import { cadenceWord } from './cadence-word.ts';
import { ParameterFields } from './parameter-fields.tsx';

/**
 * `selection` only fills in where the binding has no AI choice of its own. `onSaved` also takes
 * the place of `onClose` once a save has gone through, so that the parent learns of it even if the
 * run afterwards failed.
 */
type WebsiteSkillProps = {
  orgId: string;
  skill: WorkflowSkill;
  binding: SiteSkillBinding;
  releases: readonly SkillRelease[];
  selection: AiSelection | null;
  onClose: () => void;
  onSaved: () => void;
};

/**
 * The suggested cadences stand between the two fixed ones. The shortcut buttons below the schedule
 * use the same shared list, so a cadence added there appears in both places.
 */
const CADENCES = ['off', ...SUGGESTED_CADENCES, 'custom'] as const;
/**
 * The values are the provider ids that are compared with the ids from `useAi` and stored in the
 * choice. Picking a provider in the form empties the model, because the model list belongs to one
 * provider.
 */
const PROVIDERS = [
  { value: 'codex', label: 'Codex' },
  { value: 'claude-code', label: 'Claude Code' },
] as const;

/**
 * Builds the form's first values. Overrides and hours are kept as text, so that a half-typed value
 * can stand in the field; they become JSON and a number only on saving. Without an interval the
 * form offers 168 hours, which is seven days. `enabled ?? true` keeps an explicit `false`. A skill
 * with a package version takes the skill's current version, while others keep the version pinned
 * in the binding, if there is one.
 */
const initialForm = ({ skill, binding, selection }: WebsiteSkillProps) => ({
  enabled: binding.enabled ?? true,
  overrides: JSON.stringify(binding.parameters ?? {}, null, 2),
  context: binding.extra_context ?? '',
  version: skill.package_version ? skill.version : (binding.skill_version ?? skill.version),
  cadence: binding.cadence ?? ('off' as const),
  hours: String(binding.interval_hours ?? 168),
  timezone: binding.timezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone,
  choice: binding.selection ?? selection,
  revision: binding.revision,
});

/** How one website uses a skill, and when it runs by itself. */
export function WebsiteSkill(props: WebsiteSkillProps) {
  const { orgId, skill, binding, releases, onClose, onSaved } = props;
  const text = useT();
  // The key joins organisation, website and skill, so the same skill on two websites has two
  // separate drafts.
  const draft = useDraft(`website skill:${orgId}:${binding.id}:${skill.id}`, () =>
    initialForm(props),
  );
  const { fields: form, edit } = draft;
  /** A run that was refused leaves the form open, on top of the settings that it has saved. */
  const [hasSaved, setSaved] = useState(false);
  const { isBusy, failure, operate: run } = useOperation();
  const { providers, usable } = useAi();
  const enabledId = useId();
  // With no choice at all the provider field still needs a value and shows this one; the model
  // field stays empty until a model is picked.
  const provider = form.choice?.provider ?? 'codex';
  const models = (providers.find(({ id }) => id === provider)?.models ?? []).map(
    ({ id, label }) => ({ value: id, label }),
  );
  // The saved model may be missing from the list known here. It is added under its bare id, or the
  // field would have no option for the value it holds. `models` is a new array from `map`, so the
  // push leaves the provider's own list alone.
  const { selection: planned } = binding;
  if (planned?.provider === provider && !models.some(({ value }) => value === planned.model))
    models.push({ value: planned.model, label: planned.model });
  /** Whoever only corrects the rest leaves the schedule where it works. */
  const staysElsewhere =
    form.cadence !== 'off' &&
    planned &&
    form.choice &&
    modelKey(planned) === modelKey(form.choice) &&
    !readyAi(providers, form.choice);
  // The chosen version decides which defaults and instructions are shown. If it is not among the
  // releases, the skill itself supplies them.
  const shown = releases.find(({ version }) => version === form.version)?.snapshot ?? skill;
  // The parameter fields and the JSON text edit the same value. Text that does not yield an object
  // counts as no overrides for the fields, yet stays as typed in the text area until a field is
  // changed, which writes new JSON over it.
  const inForce = parsedJson(form.overrides);
  const overrides = isObject(inForce) ? (inForce as SkillParameters) : {};

  // The next due time belongs to the saved schedule, so it is shown in the saved timezone, not in
  // one that has just been typed and not yet saved.
  const zone = binding.timezone ?? form.timezone;

  // Saves the settings and, with `andRun`, starts one run. A step that throws ends the sequence,
  // so `onSaved` is reached only when all the steps before it went through.
  const save = (andRun: boolean) =>
    run(async () => {
      const place = { org: orgId, site: binding.id, skill: skill.id };
      // A run always needs this computer; a schedule needs it unless it stays where it is. With
      // cadence `custom` and an unchanged model that is not ready here, a plain save sends no
      // device or model, while save and run still asks for both.
      const needsRunner = andRun || (form.cadence !== 'off' && !staysElsewhere);
      // This comes before the save, so that a computer without a usable model is refused while the
      // stored settings are still untouched.
      const runner = needsRunner
        ? await runnerHere(orgId, await usable(form.choice ?? undefined))
        : undefined;
      // The request is built from the draft's own values, including the revision the form was
      // based on. `JSON.parse` throws on malformed overrides, in which case no request goes out.
      // The form has no field for `autoAccept`, so the binding's value is passed on, or `false` if
      // it has none.
      const saved = await draft.save((typed) =>
        ask(skillRequests.configure, {
          ...place,
          body: {
            revision: typed.revision,
            enabled: typed.enabled,
            version: typed.version,
            parameters: JSON.parse(typed.overrides),
            extraContext: typed.context,
            autoAccept: binding.auto_accept ?? false,
            schedule: {
              cadence: typed.cadence,
              hours: Number(typed.hours),
              timezone: typed.timezone,
              ...runner,
            },
          },
        }),
      );
      // Set before the run is asked for: if the run is refused, closing the window must still
      // report the save.
      setSaved(true);
      // The form may stay open after a refused run. With the new revision in the draft, the next
      // attempt builds on what was just stored and not on the earlier state.
      draft.saved({ revision: saved.revision });
      if (andRun && runner) {
        // The run gets the same device and model as the settings just saved, and each attempt gets
        // a fresh request id.
        const body = { ...runner, requestId: crypto.randomUUID() };
        await ask(skillRequests.run, { ...place, body });
        tellActionsChanged(orgId);
      }
      onSaved();
    });

  // The hook receives whether a run is under way, with a missing value counted as no, and the
  // action to carry out. It gives back the button's handler and the `question`, which has to be
  // rendered in the footer.
  const { run: saveAndRun, question } = useAskedRun(binding.under_way === true, () => save(true));
  return (
    <Modal
      title={`${binding.name} · ${skill.name}`}
      busy={isBusy}
      onClose={hasSaved ? onSaved : onClose}
    >
      <fieldset className="flex min-w-0 flex-col gap-3" disabled={isBusy}>
        <LeftDraft draft={draft} />
        <div className="flex items-center gap-2">
          <Switch
            id={enabledId}
            checked={form.enabled}
            onCheckedChange={(enabled) => edit({ enabled })}
          />
          <Label htmlFor={enabledId}>{text('actions.SkillPageEnableAgent')}</Label>
        </div>
        {skill.package_version ? (
          <p className="text-muted">
            {text('actions.SkillPageBrightfenVersion')} {skill.package_version}
            {text('actions.SkillPageSharedUpdatesPreserveThisWebsiteS')}
          </p>
        ) : (
          <SelectField
            label={text('actions.SkillPagePinnedVersion')}
            options={releases.map(({ version }) => ({
              value: String(version),
              label: text('common.SkillPageVersionTemplate53', { value1: String(version) }),
            }))}
            value={String(form.version)}
            onValueChange={(version) => edit({ version: Number(version) })}
          />
        )}
        <ParameterFields
          defaults={shown.defaults}
          overrides={overrides}
          onChange={(next) => edit({ overrides: JSON.stringify(next, null, 2) })}
        />
        {binding.skill_version && binding.skill_version !== form.version && (
          <VersionComparison
            from={binding.skill_version}
            to={form.version}
            releases={releases}
            instructions={shown.instructions}
          />
        )}
        <details>
          <summary>{text('actions.SkillPageAdvancedParameters')}</summary>
          <TextareaField
            label={text('actions.SkillPageParameterOverridesJSON')}
            className="font-mono"
            rows={4}
            value={form.overrides}
            onChange={(event) => edit({ overrides: event.target.value })}
          />
        </details>
        <TextareaField
          label={text('actions.SkillPageAdditionalWebsiteContext')}
          isOptional
          rows={4}
          maxLength={12_000}
          value={form.context}
          onChange={(event) => edit({ context: event.target.value })}
        />
        <SelectField
          label={text('actions.SkillPageSchedule')}
          options={CADENCES.map((value) => ({ value, label: cadenceLabel(value, skill) }))}
          value={form.cadence}
          onValueChange={(cadence) => edit({ cadence: cadence as SkillSchedule['cadence'] })}
        />
        <TextField
          label={text('actions.SkillPageScheduleTimezone')}
          value={form.timezone}
          onChange={(event) => edit({ timezone: event.target.value })}
        />
        <p className="text-muted text-small">
          {binding.next_due
            ? text('common.SkillPageCurrentlyNextDueTemplate54', {
                value1: scheduleDate(binding.next_due, zone),
                value2: zone,
              })
            : text('actions.SkillPageTheFirstRunBecomesDueAfter')}{' '}
          {text('actions.SkillPageRunsWaitForTheAssignedDesktop')}
        </p>
        <div className="flex gap-2">
          {SUGGESTED_CADENCES.map((cadence) => (
            <Button key={cadence} variant="outline" size="sm" onClick={() => edit({ cadence })}>
              {uiLabel(cadence)}
            </Button>
          ))}
        </div>
        {form.cadence === 'custom' && (
          <TextField
            label={text('actions.SkillPageRepeatEveryHours')}
            type="number"
            min={1}
            max={8760}
            value={form.hours}
            onChange={(event) => edit({ hours: event.target.value })}
          />
        )}
        <WithAi>
          <SelectField
            label={text('actions.SkillPageYourAIProvider')}
            options={PROVIDERS}
            value={provider}
            onValueChange={(next) =>
              edit({ choice: { provider: next as AiSelection['provider'], model: '' } })
            }
          />
          <SelectField
            label={text('actions.SkillPageAIModel')}
            options={models}
            value={form.choice?.model ?? ''}
            onValueChange={(model) => edit({ choice: { provider, model } })}
          />
          <p className="text-muted text-small">
            {text(
              staysElsewhere ? 'actions.skillStays' : 'actions.SkillPageAssignedToYouOnThisDesktop',
            )}{' '}
            {provider === 'codex' && text('actions.codexAsksFirst')}
          </p>
        </WithAi>
        <Failure text={failure} />
        <DialogFooter className="items-center">
          {binding.runs_live && (
            <p className="flex-1 text-small text-warn">{text('actions.skillRunsLive')}</p>
          )}
          {thisComputer().runsAi && (
            <Button variant="outline" onClick={saveAndRun}>
              {text('actions.SkillPageSaveAndRunOnce')}
            </Button>
          )}
          {question}
          <Button onClick={() => save(false)}>{text('actions.SkillPageSaveSettings')}</Button>
        </DialogFooter>
      </fieldset>
    </Modal>
  );
}

/** This computer, with the AI model that works here. */
async function runnerHere(orgId: string, selection: AiSelection | undefined) {
  const deviceId = await thisDevice(orgId);
  // Both refusals are thrown and not returned, which is what stops `save` before it sends
  // anything. The messages are already in the person's language.
  if (!thisComputer().runsAi) throw new Error(t('chat.NoAiOnThisSystem'));
  if (!selection) throw new Error(t('actions.SkillPageChooseAModelBeforeRunningOr'));
  return { deviceId, selection };
}

/**
 * `off` is worded as running once only, and never carries the suffix. Another cadence gets the
 * suffix only if it equals the one that the skill suggests.
 */
function cadenceLabel(cadence: (typeof CADENCES)[number], { suggested_cadence }: WorkflowSkill) {
  if (cadence === 'off') return t('actions.SkillPageRunOnceOnly');
  const suffix = cadence === suggested_cadence ? t('common.suggestedSuffix') : '';
  return cadenceWord(cadence) + suffix;
}

/**
 * `from` is the version the website has now and `to` the one picked in the form. `instructions`
 * come from the caller, who has already fallen back to the skill where the picked release is not
 * listed.
 */
type VersionComparisonProps = {
  from: number;
  to: number;
  releases: readonly SkillRelease[];
  instructions: string;
};

/**
 * Shows both instructions in full, one after the other, without marking differences. The caller
 * renders it only while the versions differ: with version 3 assigned, picking 5 shows “3 → 5”, and
 * picking 3 again removes it.
 */
function VersionComparison({ from, to, releases, instructions }: VersionComparisonProps) {
  const text = useT();
  // Gives `undefined` for a version that is not in the list. The old instructions then have a text
  // in their place, and the change note stays empty.
  const snapshotOf = (wanted: number) =>
    releases.find(({ version }) => version === wanted)?.snapshot;
  return (
    <details>
      <summary>
        {text('actions.SkillPageCompareVersion')} {from} → {to}
      </summary>
      <p>{snapshotOf(to)?.change_note}</p>
      <h3 className="font-semibold text-strong">{text('actions.SkillPageAssignedInstructions')}</h3>
      <LongText className="skill-text">
        {snapshotOf(from)?.instructions ?? text('actions.SkillPagePreviousInstructionsUnavailable')}
      </LongText>
      <h3 className="font-semibold text-strong">{text('actions.SkillPageSelectedInstructions')}</h3>
      <LongText className="skill-text">{instructions}</LongText>
    </details>
  );
}
