/*
 * Edits the ordered runners of an agent and the people whose computers are excluded from its work.
 * No policy is stored here: each edit builds a new RunnerPolicy and passes it to onChange, and the
 * parent has to pass it back in before the change shows. User and device together identify a
 * computer, and that joined key serves as select value, as React key and as the test for whether a
 * computer is already taken. Place 0 is tried first and later places are fallbacks, so the array
 * order carries meaning.
 */
import type { AiSelection } from '../../shared/bridge/index.ts';
import type { AgentCatalog, RunnerPolicy } from '../../shared/cloud/index.ts';
import { useThisDevice } from '../cloud/index.ts';
import { Button, Checkbox, Label, Section, SelectField, TextField } from '../kit/index.ts';
import { t, useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';

type Device = AgentCatalog['runnerDevices'][number];
type Runner = RunnerPolicy['runners'][number];

/** A computer as people know it. */
export const deviceLabel = ({ name, device_name, device_id }: Device) =>
  `${name} · ${device_name ?? t('common.unnamedComputer', { id: device_id.slice(0, 8) })}`;

/**
 * User "u1" and device "d1" give "u1:d1". Devices and runners spell their fields differently, so
 * both have to go through this one format to be comparable.
 */
const keyOf = (userId: string, deviceId: string) => `${userId}:${deviceId}`;
const deviceKey = ({ user_id, device_id }: Device) => keyOf(user_id, device_id);

type RunnerFieldsProps = {
  policy: RunnerPolicy;
  devices: readonly Device[];
  /** With which a new runner starts. */
  selection: AiSelection | undefined;
  /**
   * Receives the complete next policy, not just the changed part. The policy that was passed in is
   * left untouched.
   */
  onChange: (policy: RunnerPolicy) => void;
};

/** Whose computers do an agent's work, in the order in which they are tried. */
export function RunnerFields({ policy, devices, selection, onChange }: RunnerFieldsProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const here = useThisDevice(orgId);
  const { runners, excludedUserIds } = policy;
  // Keys of the computers that already have a place, which keeps one computer from being offered
  // for two runners.
  const used = new Set(runners.map(({ userId, deviceId }) => keyOf(userId, deviceId)));
  // Two filters in a row: with three computers, one of an excluded person and one already a
  // runner, allowed holds two and free holds one.
  const allowed = devices.filter(({ user_id }) => !excludedUserIds.includes(user_id));
  const free = allowed.filter((device) => !used.has(deviceKey(device)));
  // Someone with two computers gets one checkbox, as the map keeps one entry per user id. It is
  // built from all devices, not the allowed ones, so that an excluded person stays listed and can
  // be let in again.
  const people = new Map(devices.map(({ user_id, name }) => [user_id, name]));
  const setRunners = (next: Runner[]) => onChange({ ...policy, runners: next });
  // Merges one level deep. A caller that changes part of the selection must therefore spread the
  // old selection, or its other fields would be lost.
  const change = (place: number, changes: Partial<Runner>) =>
    setRunners(
      runners.map((runner, index) => (index === place ? { ...runner, ...changes } : runner)),
    );

  // Runners and exclusions change in a single onChange. Two calls would both start from the same
  // old policy, and the second would undo the first. Lifting an exclusion does not bring the
  // removed runners back.
  function exclude(userId: string, isExcluded: boolean) {
    // Taking the id out before adding it again keeps the list free of duplicates when someone
    // already excluded is excluded once more.
    const others = excludedUserIds.filter((id) => id !== userId);
    onChange({
      runners: isExcluded ? runners.filter((runner) => runner.userId !== userId) : runners,
      excludedUserIds: isExcluded ? [...others, userId] : others,
    });
  }

  return (
    <Section aria-label={t('actions.ScheduledAgents15')} title={t('actions.ScheduledAgents15')}>
      <p className="text-muted text-small">{t('actions.ScheduledAgents38')}</p>
      {runners.map((runner, index) => {
        const key = keyOf(runner.userId, runner.deviceId);
        // Keeps this runner's own computer and drops those that other runners hold. With computers
        // A, B and C and runners on A and B, the first runner is offered A and C.
        const options = allowed
          .filter((device) => deviceKey(device) === key || !used.has(deviceKey(device)))
          .map((device) => ({
            value: deviceKey(device),
            // A new computer often has the name of the old one.
            label: [
              deviceLabel(device),
              device.device_id === here && t('actions.projectSchedules29'),
            ]
              .filter(Boolean)
              .join(' · '),
          }));
        // The saved computer can be missing from the devices or belong to an excluded person. The
        // extra option gives the select an entry for its current value, so the runner can still be
        // seen and replaced.
        if (!options.some(({ value }) => value === key))
          options.push({ value: key, label: t('actions.ScheduledAgents39') });
        // The key names the computer, so a runner that moves up keeps its fieldset, while choosing
        // another computer mounts a new one. Index 0 gets the legend of the first choice and index
        // 1 becomes fallback number 1.
        return (
          <fieldset key={key} className="flex flex-col gap-2">
            <legend className="text-strong">
              {index
                ? t('actions.ScheduledAgentsFallback', { number: index })
                : t('actions.ScheduledAgents16')}
            </legend>
            <div className="flex gap-2">
              {index > 0 && (
                <Button
                  variant="ghost"
                  size="sm"
                  onClick={() => {
                    // The cast relies on the button being rendered for an index above 0, where a
                    // runner before it exists.
                    const before = runners[index - 1] as Runner;
                    // Swaps two neighbours in a copy of the array: for A, B, C and index 2, places
                    // 1 and 2 are replaced by C and B, which gives A, C, B.
                    setRunners(runners.toSpliced(index - 1, 2, runner, before));
                  }}
                >
                  {t('actions.ScheduledAgents17')}
                </Button>
              )}
              <Button
                variant="ghost"
                size="sm"
                onClick={() => setRunners(runners.toSpliced(index, 1))}
              >
                {t('actions.ScheduledAgents18')}
              </Button>
            </div>
            <SelectField
              label={t('actions.ScheduledAgents19')}
              value={key}
              options={options}
              onValueChange={(value) => {
                // A value without a device, such as the added option of a computer that is gone,
                // finds nothing and changes nothing.
                const device = devices.find((candidate) => deviceKey(candidate) === value);
                if (device) change(index, { userId: device.user_id, deviceId: device.device_id });
              }}
            />
            <SelectField
              label={t('actions.ScheduledAgents20')}
              value={runner.selection.provider}
              options={[
                { value: 'codex', label: 'Codex' },
                { value: 'claude-code', label: 'Claude Code' },
              ]}
              onValueChange={(provider) =>
                change(index, {
                  selection: {
                    ...runner.selection,
                    provider: provider as AiSelection['provider'],
                  },
                })
              }
            />
            {runner.selection.provider === 'codex' && (
              <p className="text-muted text-small">{t('actions.codexAsksFirst')}</p>
            )}
            <TextField
              label={t('actions.ScheduledAgents21')}
              required
              maxLength={128}
              value={runner.selection.model}
              onChange={({ target }) =>
                change(index, { selection: { ...runner.selection, model: target.value } })
              }
            />
          </fieldset>
        );
      })}
      <Button
        variant="outline"
        size="sm"
        className="self-start"
        disabled={!selection || !free.length}
        onClick={() => {
          // Takes the first free computer in the order of the devices; the person can change it
          // afterwards in the new fieldset.
          const [device] = free;
          // Mirrors the disabled condition of the button and narrows both types for what follows.
          if (!device || !selection) return;
          const { user_id: userId, device_id: deviceId } = device;
          // Added at the end, so a new runner is tried last. The selection is copied so that the
          // runner does not share one object with the property.
          setRunners([...runners, { userId, deviceId, selection: { ...selection } }]);
        }}
      >
        {t(runners.length ? 'actions.ScheduledAgents22' : 'actions.ScheduledAgents23')}
      </Button>
      {!devices.length && <p className="text-muted">{t('actions.ScheduledAgents40')}</p>}
      {!selection && <p className="text-muted">{t('actions.ScheduledAgents41')}</p>}
      {devices.length > 0 && !free.length && (
        <p className="text-muted">{t('actions.agentNoOtherComputer')}</p>
      )}
      {people.size > 0 && (
        <Section title={t('actions.ScheduledAgents24')}>
          {[...people].map(([userId, name]) => (
            <Label key={userId} className="flex items-center gap-2">
              <Checkbox
                checked={excludedUserIds.includes(userId)}
                onCheckedChange={(checked) => exclude(userId, checked === true)}
              />
              {name}
            </Label>
          ))}
        </Section>
      )}
    </Section>
  );
}
