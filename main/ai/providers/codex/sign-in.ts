import { z } from 'zod';
import { CODEX_SIGN_IN_HOSTS } from '../../../../shared/ai-tools.ts';
import { withTimeLimit } from '../../../base/time-limit/index.ts';
import type { CodexConnection } from './connection.ts';

/** A person finds their password in this time. */
const LIMIT = 180_000;
const NOT_STARTED = 'ChatGPT sign-in could not start. Try again.';
const started = z.object({ type: z.literal('chatgpt'), authUrl: z.url() });

/** Codex waits until the person has signed in on a page of its maker, which the app opens for them. */
export const signInCodex = (
  connection: CodexConnection,
  openBrowser: (address: string) => Promise<void>,
  signal: AbortSignal,
) =>
  withTimeLimit(
    LIMIT,
    signal,
    (ending) =>
      new Promise<void>((resolve, reject) => {
        let over = false;
        const end = (failure?: string) => {
          over = true;
          if (failure) reject(new Error(failure));
          else resolve();
        };
        const stop = () =>
          end(signal.aborted ? 'Sign-in canceled.' : 'ChatGPT sign-in timed out. Try again.');
        if (ending.aborted) return stop();
        ending.addEventListener('abort', stop, { once: true });
        connection.onFailure = end;
        connection.onNotification = (method, { success }) => {
          if (method === 'account/login/completed')
            end(success === true ? undefined : 'ChatGPT sign-in did not complete.');
        };
        connection
          .request('account/login/start', { type: 'chatgpt' })
          .then(async (answer) => {
            const page = signInPage(answer);
            if (!over) await openBrowser(page);
          })
          .catch(() => end(NOT_STARTED));
      }),
  );

/** Only a page of Codex's maker is opened. */
export function signInPage(answer: unknown): string {
  const { authUrl } = started.parse(answer);
  const { protocol, host, username, password } = new URL(authUrl);
  if (protocol !== 'https:' || !CODEX_SIGN_IN_HOSTS.includes(host) || username || password)
    throw new Error(NOT_STARTED);
  return authUrl;
}
