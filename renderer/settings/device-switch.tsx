import { useId, useState } from 'react';
import type { DeviceSettings } from '../../shared/bridge/index.ts';
import { cloudErrorMessage, diskIsFull } from '../../shared/errors/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { Failure, Label, Switch } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useLoad, useOperation } from '../window/index.ts';

type DeviceSwitchProps = {
  setting: keyof DeviceSettings;
  title: LabelKey;
  note: LabelKey;
  /** Where it can't work it is only there to be switched off. */
  isOffered?: boolean;
};

/** One setting of this computer, whoever is signed in. */
export function DeviceSwitch({ setting, title, note, isOffered = true }: DeviceSwitchProps) {
  const t = useT();
  const id = useId();
  const bridge = window.trellane;
  const [value, setValue] = useState<boolean>();
  const { isBusy, failure, setFailure, operate } = useOperation();

  useLoad(async (isWanted) => {
    try {
      const settings = await bridge?.deviceSettings();
      if (isWanted()) setValue(settings?.[setting]);
    } catch {
      if (isWanted()) setFailure(t('settings.BrightfenOnlyThisSettingCouldNotBeRead'));
    }
  }, setting);

  if (!bridge || !(isOffered || value)) return null;
  const save = (next: boolean) =>
    operate(async () => {
      const settings = await bridge.deviceSettings({ [setting]: next }).catch((reason) => {
        const isFull = cloudErrorMessage(reason) === diskIsFull;
        throw new Error(
          isFull ? diskIsFull : t('settings.BrightfenOnlyThisSettingCouldNotBeSaved'),
        );
      });
      setValue(settings[setting]);
    });

  return (
    <div className="settings-row">
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <Label htmlFor={id}>{t(title)}</Label>
        <p id={`${id}-note`} className="text-muted text-small">
          {t(note)}
        </p>
        <Failure text={failure} />
      </div>
      <Switch
        id={id}
        aria-describedby={`${id}-note`}
        checked={value ?? false}
        disabled={value === undefined || isBusy}
        onCheckedChange={save}
      />
    </div>
  );
}
