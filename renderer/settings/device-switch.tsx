import { useEffect, useId, useState } from 'react';
import type { DeviceSettings } from '../../shared/bridge/index.ts';
import { cloudErrorMessage, diskIsFull } from '../../shared/errors/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { enableAgain, Failure, Label, Switch } from '../kit/index.ts';
import { useT } from '../language/index.ts';

type DeviceSwitchProps = { setting: keyof DeviceSettings; title: LabelKey; note: LabelKey };

/** One setting of this computer, whoever is signed in. */
export function DeviceSwitch({ setting, title, note }: DeviceSwitchProps) {
  const t = useT();
  const id = useId();
  const bridge = window.trellane;
  const [value, setValue] = useState<boolean>();
  const [saving, setSaving] = useState(false);
  const [error, setError] = useState<LabelKey>();

  useEffect(() => {
    let isShown = true;
    window.trellane?.deviceSettings().then(
      (settings) => isShown && setValue(settings[setting]),
      () => isShown && setError('settings.BrightfenOnlyThisSettingCouldNotBeRead'),
    );
    return () => {
      isShown = false;
    };
  }, [setting]);

  if (!bridge) return null;
  async function save(next: boolean) {
    setSaving(true);
    setError(undefined);
    try {
      const settings = await bridge?.deviceSettings({ [setting]: next });
      setValue(settings?.[setting]);
    } catch (failure) {
      setError(
        cloudErrorMessage(failure) === diskIsFull
          ? 'common.errorHelpDiskFull'
          : 'settings.BrightfenOnlyThisSettingCouldNotBeSaved',
      );
    } finally {
      enableAgain(id, () => setSaving(false));
    }
  }

  return (
    <div className="settings-row">
      <div className="flex min-w-0 flex-1 flex-col gap-1">
        <Label htmlFor={id}>{t(title)}</Label>
        <p id={`${id}-note`} className="text-muted text-small">
          {t(note)}
        </p>
        <Failure text={error && t(error)} />
      </div>
      <Switch
        id={id}
        aria-describedby={`${id}-note`}
        checked={value ?? false}
        disabled={value === undefined || saving}
        onCheckedChange={save}
      />
    </div>
  );
}
