import { z } from 'zod';
import { SCHEME } from '../product.ts';

/**
 * How a person who signs in with the browser becomes signed in in the desktop app. The app opens
 * `page` with a `desktopSignIn` query and keeps the verifier. The signed-in page posts that query to
 * `transfer` and opens the link of the answer, which leads into the app with a code. The app exchanges
 * the code at `token`; that answer sets the session cookie, as every sign-in does.
 */
export const SIGN_IN_PATHS = {
  page: '/sign-in',
  /** POST `desktopSignIn` with the browser's session → `desktopTransfer`. Needs the service's own origin. */
  transfer: '/api/auth/desktop/transfer',
  /** POST `desktopToken` → {} and the session cookie. A code is good once and for five minutes. */
  token: '/api/auth/desktop/token',
  /** POST `{ email, password }` → the session cookie. */
  signIn: '/api/auth/sign-in/email',
  /**
   * POST `{ email, password, name }` with the invitation's token in `x-trellane-invite` → the session
   * cookie. Where anybody may make an account, the token may be empty. A taken address is refused with the code "USER_ALREADY_EXISTS_USE_ANOTHER_EMAIL".
   */
  signUp: '/api/auth/sign-up/email',
  /** POST `{ email, callbackURL }`: sends the link that proves the address, which leads on to `callbackURL`. */
  verificationMail: '/api/auth/send-verification-email',
  /** GET: where that link leads. */
  verify: '/api/auth/verify-email',
  /** GET → `currentSession`. Signed out is the answer null, never a 401. */
  session: '/api/auth/get-session',
  /** POST {} → any JSON; the session is refused from then on. */
  signOut: '/api/auth/sign-out',
  /** POST `{ newPassword, token }`: sets it and ends all sessions of the person. */
  newPassword: '/api/auth/reset-password',
} as const;

const NEW_PASSWORD = '#new-password=';

/** Where a person sets a new password, with the token that whoever runs the service has sent them. */
export const newPasswordAddress = (token: string) => `${SIGN_IN_PATHS.page}${NEW_PASSWORD}${token}`;

export const newPasswordToken = ({ hash }: { hash: string }) =>
  hash.startsWith(NEW_PASSWORD) ? hash.slice(NEW_PASSWORD.length) : '';

/** 32 random bytes, or their hash, in the URL alphabet of Base64. */
const secret = z.string().regex(/^[A-Za-z0-9_-]{43}$/);

/** `code_challenge` is the SHA-256 of the verifier's text. The page may have further query fields. */
export const desktopSignIn = z.object({
  client_id: z.literal('trellane-desktop'),
  code_challenge: secret,
  state: secret,
});
export const desktopTransfer = z.object({ link: z.string() });
export const desktopToken = z.object({ code: secret, code_verifier: secret, state: secret });

/** The person may carry further fields; these are the ones that the app reads. */
export const currentSession = z
  .looseObject({
    user: z.looseObject({ id: z.string().min(1), email: z.string(), name: z.string() }),
  })
  .nullable();

export type DesktopSignIn = z.infer<typeof desktopSignIn>;

const CALLBACK = `${SCHEME}:/signed-in`;

/** The link that brings a code back into the desktop app. */
export const signInCallback = (code: string, state: string, person: string) =>
  `${CALLBACK}#${new URLSearchParams({ code, state, person })}`;

/** Whether a link should bring a code back into the app, however damaged it has arrived. */
export const isSignInCallback = (link: string) => link.startsWith(CALLBACK);

const callback = z.strictObject({
  code: secret,
  state: secret,
  /** The id of whoever it signs in. */
  person: z.uuid(),
});
export type SignInCallback = z.infer<typeof callback>;

/** What a sign-in link says; nothing for a damaged one, or any other address. */
export function readSignInCallback(link: string): SignInCallback | undefined {
  if (!link.startsWith(`${CALLBACK}#`)) return;
  const fields = Object.fromEntries(new URLSearchParams(link.slice(CALLBACK.length + 1)));
  return callback.safeParse(fields).data;
}
