import { accountRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Checkbox, Label } from '../kit/index.ts';

/** What a person agrees to. It is the same sentence in every language. */
export const LEARNING_CONSENT_SENTENCE =
  'I agree that Brightfen can learn from how I use Trellane to improve the product.';

export const saveLearningConsent = (consent: boolean, source: 'registration' | 'settings') =>
  ask(accountRequests.saveLearningConsent, { body: { consent, source } });

type LearningConsentCheckboxProps = { checked: boolean; onChange: (checked: boolean) => void };

export const LearningConsentCheckbox = ({ checked, onChange }: LearningConsentCheckboxProps) => (
  <Label>
    <Checkbox
      id="learning-consent"
      checked={checked}
      onCheckedChange={(next) => onChange(next === true)}
    />
    <span lang="en">{LEARNING_CONSENT_SENTENCE}</span>
  </Label>
);
