import { useState } from 'react';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { Button } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { AuthFrame } from './auth-frame.tsx';

/** The desktop app never asks for a password: the browser does. */
export function BrowserSignIn({ bridge }: { bridge: TrellaneBridge }) {
  const t = useT();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');

  async function begin() {
    setBusy(true);
    setError('');
    try {
      await bridge.auth('begin');
    } catch (failure) {
      setError(errorText(failure));
    } finally {
      setBusy(false);
    }
  }

  return (
    <AuthFrame title={t('settings.AuthPageSignInOrCreateAnAccount')}>
      <p className="text-muted">{t('settings.AuthPageCreateATrellaneAccountOrSign')}</p>
      {error && (
        <p role="alert" className="text-danger">
          {error}
        </p>
      )}
      <Button disabled={busy} onClick={begin}>
        {busy ? t('settings.AuthPageConnecting') : t('settings.AuthPageContinueInBrowser')}
      </Button>
    </AuthFrame>
  );
}
