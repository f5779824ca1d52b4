import { useState } from 'react';
import { Button, Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { AuthFrame } from './auth-frame.tsx';

type UnknownSessionProps = { failure: string; onRetry: () => Promise<void> };

/** On the web, while the service can't be asked whether somebody is signed in: they may well be. */
export function UnknownSession({ failure, onRetry }: UnknownSessionProps) {
  const t = useT();
  const [isAsking, setAsking] = useState(false);
  return (
    <AuthFrame>
      <Failure text={failure} />
      <Button
        disabled={isAsking}
        onClick={async () => {
          setAsking(true);
          await onRetry();
          setAsking(false);
        }}
      >
        {t('common.AppTryAgain')}
      </Button>
    </AuthFrame>
  );
}
