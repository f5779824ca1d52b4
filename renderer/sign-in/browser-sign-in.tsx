import { useState } from 'react';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { BusyText, Button, Failure } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { AuthFrame } from './auth-frame.tsx';

type BrowserSignInProps = {
  bridge: TrellaneBridge;
  /** Shown until the person goes on. */
  notice: string;
};

/** The desktop app never asks for a password: the browser does. */
export function BrowserSignIn({ bridge, notice }: BrowserSignInProps) {
  const t = useT();
  const [busy, setBusy] = useState(false);
  const [ownError, setError] = useState<string>();
  const error = ownError ?? errorText(notice);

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
      <Failure text={error} />
      <Button disabled={busy} onClick={begin}>
        <BusyText
          busy={busy}
          idle={t('settings.AuthPageContinueInBrowser')}
          working={t('settings.AuthPageConnecting')}
        />
      </Button>
    </AuthFrame>
  );
}
