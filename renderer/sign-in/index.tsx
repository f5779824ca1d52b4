import type { SignedInUser } from '../../shared/bridge/index.ts';
import { newPasswordToken } from '../../shared/cloud/index.ts';
import { BrowserSignIn } from './browser-sign-in.tsx';
import { NewPassword } from './new-password.tsx';
import { WebSignIn } from './web-sign-in.tsx';

export { AddExtension } from './add-extension.tsx';
export { hasAuthContinuation } from './address.ts';

export { LearningConsentCheckbox, saveLearningConsent } from './learning-consent.tsx';
export { signOut } from './sign-in-client.ts';
export { UnknownSession } from './unknown-session.tsx';

type AuthPageProps = {
  user: SignedInUser | undefined;
  /** What the desktop app has to say about the sign-out that led here. */
  notice: string;
  /** A sign-in has ended without leaving the page; settles when the page knows the person. */
  onDone: () => Promise<void>;
};

/** Shown while nobody is signed in, and on the web while the address continues a sign-in. */
export function AuthPage({ notice, ...props }: AuthPageProps) {
  const token = newPasswordToken(window.location);
  if (window.trellane) return <BrowserSignIn bridge={window.trellane} notice={notice} />;
  return token ? <NewPassword token={token} /> : <WebSignIn {...props} />;
}
