import { useId, useState } from 'react';
import { isLocale, locales } from '../../shared/texts/index.ts';
import {
  enableAgain,
  Failure,
  Label,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../kit/index.ts';
import { saveLanguage, useLocale, useT } from '../language/index.ts';

export function InterfaceLanguage() {
  const t = useT();
  const locale = useLocale();
  const id = useId();
  const [saving, setSaving] = useState(false);
  const [failed, setFailed] = useState(false);

  async function choose(next: string) {
    if (!isLocale(next)) return;
    setSaving(true);
    setFailed(false);
    await saveLanguage(next).catch(() => setFailed(true));
    enableAgain(id, () => setSaving(false));
  }

  return (
    <div className="form-field max-w-80">
      <Label htmlFor={id}>{t('settings.language')}</Label>
      <Select value={locale} disabled={saving} onValueChange={choose}>
        <SelectTrigger id={id}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {locales.map(({ code, name }) => (
            <SelectItem key={code} value={code} lang={code}>
              {name}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      <Failure text={failed ? t('settings.saveError') : ''} />
    </div>
  );
}
