/*
 * Edits how one website uses an agent: its parameters, extra context, runners and schedule. All
 * typed values live in a draft keyed by workspace, website and agent, begun from the saved
 * instance or else from the agent's defaults. Each field writes its change to the draft, and
 * `save` sends the draft as one request, either connecting the agent or disconnecting it. Only
 * after that succeeds is the draft marked as saved and the parent told, which closes the form.
 */
import type { FormEvent } from 'react';
import {
  type AgentCatalog,
  type AgentField,
  type AgentInstance,
  type RunnerPolicy,
  type SkillParameters,
  type WebsiteAgent,
  websiteAgentRequests,
} from '../../shared/cloud/index.ts';
import { ask, useThisDevice } from '../cloud/index.ts';
import {
  Button,
  Checkbox,
  Failure,
  Label,
  Section,
  SelectField,
  TextareaField,
  TextField,
} from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import {
  LeftDraft,
  useAi,
  useDraft,
  useOperation,
  usePerson,
  useWorkspace,
} from '../window/index.ts';
import { RunnerFields } from './runner-fields.tsx';

type AgentSetupProps = {
  agent: WebsiteAgent;
  /**
   * Undefined when the website has no instance of the agent; the draft then starts at revision 0
   * with the agent's defaults.
   */
  instance: AgentInstance | undefined;
  devices: AgentCatalog['runnerDevices'];
  siteId: string;
  readOnly: boolean;
  onSaved: () => void;
};

/** What a website wants of an agent, who runs it, and how often. */
export function AgentSetup(props: AgentSetupProps) {
  const { agent, instance, devices, siteId, readOnly, onSaved } = props;
  const t = useT();
  const { orgId } = useWorkspace();
  const { selection } = useAi();
  const saved = instance?.execution_setup;
  // Later spreads win: a field with default 5 and saved value 8 starts at 8, and one without a
  // saved value starts at 5. `hours` is kept as text because a text field edits it, and starts at
  // 168, seven days, when none were saved.
  const draft = useDraft(`agent:${orgId}:${siteId}:${agent.id}`, () => ({
    // What somebody else saves meanwhile must not be replaced unread.
    revision: instance?.revision ?? 0,
    parameters: {
      ...Object.fromEntries(agent.fields.map((field) => [field.key, field.default])),
      ...instance?.parameters,
    } as SkillParameters,
    context: instance?.additional_context ?? '',
    cadence: saved?.cadence ?? agent.cadence,
    hours: String(saved?.hours ?? 168),
    timezone: saved?.timezone ?? Intl.DateTimeFormat().resolvedOptions().timeZone,
    policy: instance?.runner_policy ?? null,
  }));
  const { parameters, context, cadence, hours, timezone } = draft.fields;
  const ownComputer = useOwnComputer(devices);
  // A null policy means that nobody has been chosen, so this computer is proposed without being
  // written to the draft. The proposal thus follows a change of the AI selection until the person
  // edits the runners.
  const policy = draft.fields.policy ?? ownComputer;
  const { isBusy, failure, operate } = useOperation();

  // `connected` tells the two uses apart: true saves and connects, false disconnects.
  function save(connected: boolean) {
    return operate(async () => {
      await draft.save((typed) => {
        // Falls back just as the form does, so what is sent matches the runners on screen.
        const runnerPolicy = typed.policy ?? ownComputer;
        const [primary] = runnerPolicy.runners;
        // Disconnecting sends the revision, parameters and context but leaves out runners and
        // schedule. When connecting, 'custom' with '36' typed adds `hours: 36`, while 'daily'
        // sends no hours, even if some are still in the draft. Without a runner there is no
        // `deviceId` either.
        return ask(websiteAgentRequests.save, {
          org: orgId,
          site: siteId,
          agent: agent.id,
          body: {
            revision: typed.revision,
            connected,
            parameters: typed.parameters,
            additionalContext: typed.context,
            ...(connected && {
              runnerPolicy,
              executionSetup: {
                ...(primary && { deviceId: primary.deviceId }),
                cadence: typed.cadence,
                timezone: typed.timezone,
                ...(typed.cadence === 'custom' && { hours: Number(typed.hours) }),
              },
            }),
          },
        });
      });
      // Reached only when the save went through; a rejected request skips both calls, and the form
      // stays open with its failure shown.
      draft.saved();
      onSaved();
    });
  }

  function submit(event: FormEvent) {
    // Keeps the browser from submitting the form itself and loading the page anew. It has by then
    // checked the required fields and limits, such as 1 to 8760 for the hours.
    event.preventDefault();
    save(true);
  }

  // The disabled fieldset switches off the native controls inside it, so the fields need no flag
  // of their own while the form is read-only or saving.
  return (
    <form onSubmit={submit}>
      <fieldset disabled={readOnly || isBusy} className="flex flex-col gap-6">
        <Section title={t('actions.ScheduledAgents25')}>
          <LeftDraft draft={draft} />
          {agent.fields.map((field) => (
            <ParameterField
              key={field.key}
              field={field}
              value={parameters[field.key]}
              onChange={(value) =>
                draft.edit({ parameters: { ...parameters, [field.key]: value } })
              }
            />
          ))}
          <TextareaField
            label={t('actions.ScheduledAgents26')}
            isOptional
            rows={3}
            maxLength={12_000}
            value={context}
            onChange={({ target }) => draft.edit({ context: target.value })}
          />
        </Section>
        <RunnerFields
          policy={policy}
          devices={devices}
          selection={selection}
          onChange={(next) => draft.edit({ policy: next })}
        />
        <Section title={t('actions.ScheduledAgents27')}>
          <SelectField
            label={t('actions.ScheduledAgents28')}
            value={cadence}
            options={[
              { value: 'daily', label: t('actions.ScheduledAgents43') },
              { value: 'weekly', label: t('actions.ScheduledAgents44') },
              { value: 'monthly', label: t('actions.ScheduledAgents45') },
              { value: 'custom', label: t('actions.ScheduledAgents46') },
            ]}
            onValueChange={(next) => draft.edit({ cadence: next as typeof cadence })}
          />
          {cadence === 'custom' && (
            <TextField
              label={t('actions.ScheduledAgents29')}
              type="number"
              min={1}
              max={8760}
              required
              value={hours}
              onChange={({ target }) => draft.edit({ hours: target.value })}
            />
          )}
          <TextField
            label={t('actions.ScheduledAgents30')}
            required
            value={timezone}
            onChange={({ target }) => draft.edit({ timezone: target.value })}
          />
          <p className="text-muted text-small">{t('actions.ScheduledAgents42')}</p>
        </Section>
        <div className="flex gap-2">
          <Button type="submit">
            {t(isBusy ? 'actions.ScheduledAgents31' : 'actions.ScheduledAgents32')}
          </Button>
          {instance?.connected && (
            <Button variant="outline" onClick={() => save(false)}>
              {t('actions.ScheduledAgents33')}
            </Button>
          )}
        </div>
      </fieldset>
      <Failure text={failure} />
    </form>
  );
}

/** Runs an agent for which nobody was chosen yet: the computer before which the person sits, with the AI chosen there. */
function useOwnComputer(devices: AgentCatalog['runnerDevices']): RunnerPolicy {
  const { orgId } = useWorkspace();
  const { id: userId } = usePerson();
  const { selection } = useAi();
  const here = useThisDevice(orgId);
  // The device must be listed under this very person; the same computer listed for somebody else
  // does not count.
  const own = devices.find(({ user_id, device_id }) => user_id === userId && device_id === here);
  // Without a chosen AI, or on a computer that is not in the list, the policy has no runners. It
  // is still a complete policy, so callers need no null check.
  const runners = selection && own ? [{ userId, deviceId: own.device_id, selection }] : [];
  return { runners, excludedUserIds: [] };
}

type ParameterFieldProps = {
  field: AgentField;
  value: SkillParameters[string] | undefined;
  onChange: (value: boolean | number | string) => void;
};

/**
 * Picks the control by the field's type and passes each change up at once. It keeps no value
 * itself, so what is shown is what the draft holds.
 */
function ParameterField({ field, value, onChange }: ParameterFieldProps) {
  const t = useT();
  const label = ownedCopy(field.label);
  switch (field.type) {
    // Compared with true on both sides, so a missing value shows as unchecked and only a plain
    // boolean reaches the draft.
    case 'boolean':
      return (
        <Label className="flex items-center gap-2">
          <Checkbox checked={value === true} onCheckedChange={(next) => onChange(next === true)} />
          {label}
        </Label>
      );
    // The option itself is stored and only its label is translated: 'draft' has its own text, any
    // other option the second one.
    case 'choice':
      return (
        <SelectField
          label={label}
          value={String(value)}
          options={(field.options ?? []).map((option) => ({
            value: option,
            label: t(
              option === 'draft' ? 'actions.ScheduledAgents34' : 'actions.ScheduledAgents35',
            ),
          }))}
          onValueChange={onChange}
        />
      );
    // An emptied field stays '' instead of becoming `Number('')`, which is 0, so a person can
    // clear it and type anew; '12' becomes the number 12.
    case 'number':
      return (
        <TextField
          label={label}
          type="number"
          required
          min={field.min}
          max={field.max}
          value={String(value ?? '')}
          onChange={({ target }) => onChange(target.value && Number(target.value))}
        />
      );
    // A missing value shows as an empty text, which keeps the field controlled from the first
    // render.
    case 'text':
      return (
        <TextareaField
          label={label}
          rows={2}
          maxLength={4000}
          value={String(value ?? '')}
          onChange={({ target }) => onChange(target.value)}
        />
      );
  }
}
