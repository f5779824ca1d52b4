import { awayText } from '../cloud/index.ts';
import { Failure } from '../kit/index.ts';
import { AuthFrame } from './auth-frame.tsx';

type UnknownSessionProps = { reason: unknown; onRetry: () => Promise<void> };

/** While the service can't be asked whether somebody is signed in: they may well be. */
export const UnknownSession = ({ reason, onRetry }: UnknownSessionProps) => (
  <AuthFrame>
    <Failure text={awayText(reason)} retry={onRetry} />
  </AuthFrame>
);
