import { accountRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Checkbox, Label } from '../kit/index.ts';

/** What a person agrees to. It is the same sentence in every language. */
export const LEARNING_CONSENT_SENTENCE =
  'I agree that Brightfen can learn from how I use Trellane to improve the product.';

export const saveLearningConsent = (consent: boolean, source: 'registration' | 'settings') =>
  ask(accountRequests.saveLearningConsent, { body: { consent, source } });

type LearningConsentCheckboxProps = {
  id?: string;
  checked: boolean;
  disabled?: boolean;
  onChange: (checked: boolean) => void;
};

export const LearningConsentCheckbox = ({
  id = 'learning-consent',
  checked,
  disabled = false,
  onChange,
}: LearningConsentCheckboxProps) => (
  <Label>
    <Checkbox
      id={id}
      checked={checked}
      disabled={disabled}
      onCheckedChange={(next) => onChange(next === true)}
    />
    <span lang="en">{LEARNING_CONSENT_SENTENCE}</span>
  </Label>
);
