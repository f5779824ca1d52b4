import { useEffect, useState } from 'react';
import { accountRequests } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { ask } from '../cloud/index.ts';
import { enableAgain, Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { LearningConsentCheckbox, saveLearningConsent } from '../sign-in/index.tsx';

const CHECKBOX = 'learning-consent-setting';

/** Whether the product may learn from how the person uses it. */
export function LearningConsentSetting() {
  const t = useT();
  const [consent, setConsent] = useState<boolean | null>(null);
  /** Until the choice is known, and while it changes. */
  const [busy, setBusy] = useState(true);
  const [error, setError] = useState<LabelKey>();

  useEffect(() => {
    let isShown = true;
    ask(accountRequests.learningConsent, {}).then(
      (answer) => {
        if (!isShown) return;
        setConsent(answer.consent);
        setBusy(false);
      },
      () => {
        if (!isShown) return;
        setError('settings.LearningConsentYourChoiceCouldNotBeLoaded');
        setBusy(false);
      },
    );
    return () => {
      isShown = false;
    };
  }, []);

  async function save(next: boolean) {
    setBusy(true);
    setError(undefined);
    try {
      setConsent((await saveLearningConsent(next, 'settings')).consent);
    } catch {
      setError('settings.LearningConsentYourChoiceCouldNotBeSaved');
    } finally {
      enableAgain(CHECKBOX, () => setBusy(false));
    }
  }

  return (
    <section aria-label={t('settings.LearningConsentPrivacy')} className="flex flex-col gap-2">
      <LearningConsentCheckbox
        id={CHECKBOX}
        checked={consent === true}
        disabled={busy}
        onChange={save}
      />
      <p className="text-muted text-small">
        {t('settings.LearningConsentWhenTrellaneFindsAWayAround')}
      </p>
      <Failure text={error && t(error)} />
    </section>
  );
}
