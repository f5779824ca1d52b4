import { type FormEvent, useState } from 'react';
import { SIGN_IN_PATHS } from '../../shared/cloud/index.ts';
import { Button, Failure, Label } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { AuthFrame } from './auth-frame.tsx';
import { PasswordInput } from './password-input.tsx';
import { saveNewPassword } from './sign-in-client.ts';

/** For a person who has forgotten their password and got a link. */
export function NewPassword({ token }: { token: string }) {
  const t = useT();
  const [password, setPassword] = useState('');
  const [state, setState] = useState<'open' | 'busy' | 'saved' | 'over'>('open');
  const [error, setError] = useState('');

  async function submit(event: FormEvent) {
    event.preventDefault();
    setState('busy');
    setError('');
    try {
      setState((await saveNewPassword(token, password)) ? 'saved' : 'over');
    } catch (failure) {
      setError(errorText(failure));
      setState('open');
    }
  }

  return (
    <AuthFrame title={t('settings.newPasswordTitle')}>
      <Failure text={state === 'over' && t('settings.newPasswordLinkOver')} />
      {state === 'saved' && (
        <>
          <p role="status">{t('settings.newPasswordSaved')}</p>
          <Button onClick={() => window.location.replace(SIGN_IN_PATHS.page)}>
            {t('settings.AuthPageSignIn')}
          </Button>
        </>
      )}
      {(state === 'open' || state === 'busy') && (
        <form className="flex flex-col gap-4" onSubmit={submit}>
          <div className="form-field">
            <Label htmlFor="new-password">{t('settings.newPassword')}</Label>
            <PasswordInput
              id="new-password"
              autoComplete="new-password"
              required
              minLength={12}
              maxLength={128}
              value={password}
              onChange={(event) => setPassword(event.target.value)}
            />
            <p className="text-muted text-small">{t('settings.AuthPageUseAtLeast12Characters')}</p>
          </div>
          <Failure text={error} />
          <Button type="submit" disabled={state === 'busy'}>
            {t('settings.newPasswordSave')}
          </Button>
        </form>
      )}
    </AuthFrame>
  );
}
