import type { ReactNode } from 'react';
import { errorText } from '../language/index.ts';
import { Alert, AlertDescription } from './notices.tsx';

/** Says in a sentence what could not be done, as soon as there is one. A child may help with it. */
export const Failure = ({ text, children }: { text: string | undefined; children?: ReactNode }) =>
  text ? (
    <Alert variant="destructive">
      <AlertDescription>
        {errorText(text)}
        {children && <> {children}</>}
      </AlertDescription>
    </Alert>
  ) : null;
