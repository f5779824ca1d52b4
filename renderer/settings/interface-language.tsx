/*
 * Renders the language picker of the settings. The current locale is the selected value, and a
 * choice is saved through one operation, which also supplies the busy state that disables the list
 * and the failure shown below it.
 */
import { useId } from 'react';
import { isLocale, locales } from '../../shared/texts/index.ts';
import {
  Failure,
  Label,
  Select,
  SelectContent,
  SelectItem,
  SelectTrigger,
  SelectValue,
} from '../kit/index.ts';
import { saveLanguage, useLocale, useT } from '../language/index.ts';
import { useOperation } from '../window/index.ts';

export function InterfaceLanguage() {
  const t = useT();
  const locale = useLocale();
  const id = useId();
  const { isBusy, failure, operate } = useOperation();

  const choose = (next: string) =>
    operate(async () => {
      // The select hands over a plain string, so this check narrows it to a locale; any other
      // value ends the operation with nothing saved.
      if (isLocale(next)) await saveLanguage(next);
    });

  return (
    <div className="form-field max-w-80">
      <Label htmlFor={id}>{t('settings.language')}</Label>
      <Select value={locale} disabled={isBusy} onValueChange={choose}>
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
      <Failure text={failure && t('settings.saveError')} />
    </div>
  );
}
