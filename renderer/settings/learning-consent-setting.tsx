/*
 * Loads the person's consent, shows it as a checkbox and sends a new choice back. The answer to a
 * save is kept under the path of the loaded value, which is how the checkbox comes to show it. A
 * failed load has a message of its own with a retry, apart from that of a failed save.
 */
import { accountRequests, filled } from '../../shared/cloud/index.ts';
import { keepAnswer, useRemote } from '../cloud/index.ts';
import { Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { LearningConsentCheckbox, saveLearningConsent } from '../sign-in/index.tsx';
import { useOperation } from '../window/index.ts';

/** Whether the product may learn from how the person uses it. */
export function LearningConsentSetting() {
  const t = useT();
  const { value, error, reload } = useRemote(accountRequests.learningConsent, {});
  const { isBusy, failure, operate } = useOperation();
  /** Whoever can't be told their choice can still make one. */
  const isLoaded = value !== undefined || error !== undefined;

  const save = (next: boolean) =>
    operate(async () => {
      // Any failure becomes one translated message. Throwing again also skips the step below, so a
      // choice that wasn't saved is never kept as the answer.
      const saved = await saveLearningConsent(next, 'settings').catch(() => {
        throw new Error(t('settings.LearningConsentYourChoiceCouldNotBeSaved'));
      });
      // Built from the same request and the same empty parameters as the read above; with another
      // path the checkbox would not follow.
      keepAnswer(filled(accountRequests.learningConsent, {}).path, saved);
    });

  return (
    <section aria-label={t('settings.LearningConsentPrivacy')} className="flex flex-col gap-2">
      <LearningConsentCheckbox
        id="learning-consent-setting"
        checked={value?.consent === true}
        disabled={!isLoaded || isBusy}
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
