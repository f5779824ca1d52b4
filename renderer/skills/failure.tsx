import { Alert, AlertDescription } from '../kit/index.ts';
import { errorText } from '../language/index.ts';

/** What went wrong, when anything did. */
export const Failure = ({ text }: { text: string | undefined }) =>
  text ? (
    <Alert variant="destructive">
      <AlertDescription>{errorText(text)}</AlertDescription>
    </Alert>
  ) : null;
