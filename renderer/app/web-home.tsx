import { Button } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { AppHint, AuthFrame } from '../sign-in/index.tsx';

type WebHomeProps = { email: string; error: string; onSignOut: () => void };

/** What a signed-in person sees on the web until the account console is built. */
export function WebHome({ email, error, onSignOut }: WebHomeProps) {
  const t = useT();
  return (
    <AuthFrame title={email}>
      <AppHint />
      {error && (
        <p role="alert" className="text-danger">
          {errorText(error)}
        </p>
      )}
      <Button variant="outline" onClick={onSignOut}>
        {t('settings.AccountHomeSignOut')}
      </Button>
    </AuthFrame>
  );
}
