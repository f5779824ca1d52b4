import type { SignedInUser } from '../../shared/bridge/index.ts';
import { BrowserSignIn } from './browser-sign-in.tsx';
import { WebSignIn } from './web-sign-in.tsx';

export { hasAuthContinuation } from './address.ts';
export { AuthFrame } from './auth-frame.tsx';
export { LearningConsentCheckbox, saveLearningConsent } from './learning-consent.tsx';
export { signOut } from './sign-in-client.ts';

type AuthPageProps = {
  user: SignedInUser | undefined;
  /** A sign-in has ended without leaving the page. */
  onDone: () => void;
};

/** Shown while nobody is signed in, and on the web while the address continues a sign-in. */
export const AuthPage = (props: AuthPageProps) =>
  window.trellane ? <BrowserSignIn bridge={window.trellane} /> : <WebSignIn {...props} />;
