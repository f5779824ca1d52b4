import { useState } from 'react';
import type { TrellaneBridge } from '../../shared/bridge/index.ts';
import { BusyText, Button, Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useOperation } from '../window/index.ts';
import { AuthFrame } from './auth-frame.tsx';

type BrowserSignInProps = {
  bridge: TrellaneBridge;
  /** Shown until the person goes on. */
  notice: string;
};

/** The desktop app never asks for a password: the browser does. */
export function BrowserSignIn({ bridge, notice }: BrowserSignInProps) {
  const t = useT();
  const { isBusy, failure, operate } = useOperation();
  const [hasGoneOn, setGoneOn] = useState(false);

  function begin() {
    setGoneOn(true);
    operate(() => bridge.auth('begin'));
  }

  return (
    <AuthFrame title={t('settings.AuthPageSignInOrCreateAnAccount')}>
      <p className="text-muted">{t('settings.AuthPageCreateATrellaneAccountOrSign')}</p>
      <Failure text={failure || (!hasGoneOn && notice)} />
      <Button disabled={isBusy} onClick={begin}>
        <BusyText
          busy={isBusy}
          idle={t('settings.AuthPageContinueInBrowser')}
          working={t('settings.AuthPageConnecting')}
        />
      </Button>
    </AuthFrame>
  );
}
