import { z } from 'zod';
import type { CodexConnection } from './connection.ts';

const answer = z.object({
  account: z.object({ type: z.string(), email: z.string().nullish() }).nullish(),
});

/** The ChatGPT account that Codex is signed in to. An API key is none. */
export async function chatGptAccount(connection: CodexConnection) {
  const { data } = answer.safeParse(
    await connection.request('account/read', { refreshToken: false }),
  );
  return data?.account?.type === 'chatgpt' ? data.account : undefined;
}
