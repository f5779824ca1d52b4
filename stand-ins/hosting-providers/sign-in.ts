/*
 * Serves a sign-in form and remembers who passed it, as random ids in memory that a cookie
 * carries. A provider adds `pages` to one app and asks `isSignedIn` in the guards of its others,
 * so all of them share one set of sessions. A restart or endSessions signs everybody out.
 */
import { randomBytes } from 'node:crypto';
import type { Context, Hono } from 'hono';
import { getCookie, setCookie } from 'hono/cookie';
import { html } from 'hono/html';
import { page } from './page.ts';

/** The customer that every provider knows. */
export const CUSTOMER = { email: 'robin@studio.example', password: 'stand-in password' };

const COOKIE = 'session';

interface SignInOptions {
  provider: string;
  /** Of the page with the form. */
  path: string;
  /** Where people go from there. */
  home: string;
  /** The pages of several hosts share one session. */
  domain?: string;
}

/** Lets the customer in with their password, until somebody ends the sessions. */
export function createSignIn({ provider, path, home, domain }: SignInOptions) {
  const sessions = new Set<string>();
  const form = (problem: string) =>
    page(
      provider,
      'Sign in',
      html`<h1>Sign in</h1>
        <form method="post">
          <p role="alert">${problem}</p>
          <label>Email <input name="email" type="email" required autocomplete="username" /></label>
          <label>Password <input name="password" type="password" required autocomplete="current-password" /></label>
          <button>Sign in</button>
        </form>
        <small>${CUSTOMER.email}, ${CUSTOMER.password}</small>`,
    );

  return {
    // Where the same app also has a guard, call this before adding it, so that the form can be
    // reached without a session.
    pages(app: Hono) {
      app.get(path, (context) => context.html(form('')));
      app.post(path, async (context) => {
        const sent = await context.req.parseBody();
        if (sent.email !== CUSTOMER.email || sent.password !== CUSTOMER.password)
          return context.html(form('The email or the password is not right.'), 403);
        const id = randomBytes(16).toString('hex');
        sessions.add(id);
        // Without a domain the option is left out, and the cookie then belongs to the host that
        // set it. `secure` means that the browser sends it over https only.
        setCookie(context, COOKIE, id, {
          httpOnly: true,
          secure: true,
          path: '/',
          ...(domain && { domain }),
        });
        return context.redirect(home);
      });
    },
    // A missing cookie counts as '', which is never in the set, as ids have 32 hex characters.
    isSignedIn: (context: Context) => sessions.has(getCookie(context, COOKIE) ?? ''),
    endSessions: () => sessions.clear(),
  };
}
