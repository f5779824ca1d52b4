import { useState } from 'react';
import type { SignedInUser } from '../../shared/bridge/index.ts';
import { Button } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { NotBuilt } from '../not-built.tsx';

type AuthPageProps = {
  user: SignedInUser | undefined;
  /** A flow has ended without leaving the page. */
  onDone: () => void;
};

/** Shown while nobody is signed in. The desktop app never asks for a password: the browser does. */
export function AuthPage(_: AuthPageProps) {
  const t = useT();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState('');
  const bridge = window.trellane;
  if (!bridge) return <NotBuilt screen="The sign-in page" />;

  async function begin() {
    setBusy(true);
    setError('');
    try {
      await bridge?.auth('begin');
    } catch (failure) {
      setError(errorText(failure));
    } finally {
      setBusy(false);
    }
  }

  return (
    <main className="flex h-full flex-col items-center justify-center gap-4 p-6 text-center">
      <h1 className="font-semibold text-strong text-title">
        {t('settings.AuthPageSignInOrCreateAnAccount')}
      </h1>
      <p className="max-w-90 text-muted">{t('settings.AuthPageCreateATrellaneAccountOrSign')}</p>
      {error && (
        <p role="alert" className="max-w-90 text-danger">
          {error}
        </p>
      )}
      <Button disabled={busy} onClick={begin}>
        {busy ? t('settings.AuthPageConnecting') : t('settings.AuthPageContinueInBrowser')}
      </Button>
    </main>
  );
}
