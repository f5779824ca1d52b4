import { accountRequests } from '../../shared/cloud/index.ts';
import { useRemote } from '../cloud/index.ts';
import { Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { LearningConsentCheckbox, saveLearningConsent } from '../sign-in/index.tsx';
import { useOperation } from '../window/index.ts';

/** Whether the product may learn from how the person uses it. */
export function LearningConsentSetting() {
  const t = useT();
  const { value, error, reload } = useRemote(accountRequests.learningConsent, {});
  const { isBusy, failure, operate } = useOperation();

  const save = (next: boolean) =>
    operate(async () => {
      await saveLearningConsent(next, 'settings').catch(() => {
        throw new Error(t('settings.LearningConsentYourChoiceCouldNotBeSaved'));
      });
      await reload();
    });

  return (
    <section aria-label={t('settings.LearningConsentPrivacy')} className="flex flex-col gap-2">
      <LearningConsentCheckbox
        id="learning-consent-setting"
        checked={value?.consent === true}
        disabled={!value || isBusy}
        onChange={save}
      />
      <p className="text-muted text-small">
        {t('settings.LearningConsentWhenTrellaneFindsAWayAround')}
      </p>
      <Failure text={failure} />
      <Failure
        text={error && t('settings.LearningConsentYourChoiceCouldNotBeLoaded')}
        retry={reload}
      />
    </section>
  );
}
