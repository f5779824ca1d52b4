import { Label, TextField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { PasswordInput } from './password-input.tsx';

export type Account = { name: string; email: string; password: string };

type AccountFieldsProps = {
  account: Account;
  onChange: (account: Account) => void;
  isSignUp: boolean;
  /** An invitation names the address. */
  isInvited: boolean;
  disabled: boolean;
};

export function AccountFields({
  account,
  onChange,
  isSignUp,
  isInvited,
  disabled,
}: AccountFieldsProps) {
  const t = useT();
  return (
    <fieldset disabled={disabled} className="flex flex-col gap-4">
      {isSignUp && (
        <TextField
          label={t('settings.AuthPageYourName')}
          autoComplete="name"
          placeholder={t('settings.AuthPageFullNameExample')}
          required
          maxLength={200}
          value={account.name}
          onChange={(event) => onChange({ ...account, name: event.target.value })}
        />
      )}
      <TextField
        label={t('settings.AuthPageWorkEmail')}
        type="email"
        autoComplete="email"
        placeholder="dana@studio.example"
        required
        maxLength={254}
        readOnly={isInvited}
        value={account.email}
        onChange={(event) => onChange({ ...account, email: event.target.value })}
      />
      <div className="form-field">
        <Label htmlFor="password">{t('settings.AuthPagePassword')}</Label>
        <PasswordInput
          id="password"
          autoComplete={isSignUp ? 'new-password' : 'current-password'}
          required
          minLength={12}
          maxLength={128}
          value={account.password}
          onChange={(event) => onChange({ ...account, password: event.target.value })}
        />
        {isSignUp && (
          <p className="text-muted text-small">
            {t('settings.AuthPageUseAtLeast12Characters')}
            {isInvited && ` ${t('settings.AuthPageYourInvitationIsRequiredToJoin')}`}
          </p>
        )}
      </div>
    </fieldset>
  );
}
