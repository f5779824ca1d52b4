import { useT } from '../language/index.ts';

/** Where a signed-in person goes on from a web page. */
export function AppHint() {
  const t = useT();
  return (
    <div>
      <h2 className="font-medium text-strong">{t('settings.AccountHomeWorkInTheMacApp')}</h2>
      <p className="text-muted">{t('settings.AccountHomeUseTheSameAccountInTrellane')}</p>
    </div>
  );
}
