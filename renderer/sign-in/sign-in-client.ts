import { desktopSignIn, desktopTransfer, SIGN_IN_PATHS } from '../../shared/cloud/index.ts';
import { pageQuery } from './address.ts';

/** A refused request of the sign-in service. */
export class SignInError extends Error {
  readonly code: string | undefined;
  constructor(message: string, code?: string) {
    super(message);
    this.code = code;
  }
}

export const ACCOUNT_EXISTS = 'USER_ALREADY_EXISTS_USE_ANOTHER_EMAIL';

/** Where the link leads that proves a new account's address: to its set-up, and on into the app that waits for the person. */
function setUpAddress() {
  const waiting = desktopSignIn.safeParse(pageQuery());
  return waiting.success ? `/onboarding?${new URLSearchParams(waiting.data)}` : '/onboarding';
}

/** On success the browser holds the session. */
export const signIn = (email: string, password: string) =>
  post(SIGN_IN_PATHS.signIn, { email, password });

/** On success the browser holds the new account's session. */
export const signUp = (
  account: { name: string; email: string; password: string },
  invitation: string,
) =>
  post(
    SIGN_IN_PATHS.signUp,
    { ...account, callbackURL: setUpAddress() },
    { 'x-trellane-invite': invitation },
  );

export const sendVerificationMail = (email: string) =>
  post(SIGN_IN_PATHS.verificationMail, { email, callbackURL: setUpAddress() });

const LINK_USED = 'INVALID_TOKEN';

/** Sets the password for which a link was sent, and ends all sessions. Answers whether the link was still good. */
export async function saveNewPassword(token: string, newPassword: string): Promise<boolean> {
  try {
    await post(SIGN_IN_PATHS.newPassword, { token, newPassword });
    return true;
  } catch (failure) {
    if (failure instanceof SignInError && failure.code === LINK_USED) return false;
    throw failure;
  }
}

export const signOut = () => post(SIGN_IN_PATHS.signOut, {});

/** The link that brings the signed-in person into the desktop app that asked for them. */
export async function desktopLink(query: Record<string, string>): Promise<string> {
  return desktopTransfer.parse(await post(SIGN_IN_PATHS.transfer, query)).link;
}

async function post(path: string, body: unknown, headers: Record<string, string> = {}) {
  const response = await fetch(path, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  });
  const answer = await response.json().catch(() => undefined);
  if (!response.ok || !answer)
    throw new SignInError(answer?.message ?? answer?.error ?? '', answer?.code);
  return answer;
}
