import { mkdirSync } from 'node:fs';
import { startAccountServer } from './account-server.ts';

export const PASSWORD_ACCOUNT = { username: 'harbor', password: 'stand-in password' };

/** A host that takes no keys, as many small ones do: whoever signs in needs the account's password. */
export function startPasswordHost({ folder, home }: { folder: string; home: string }) {
  mkdirSync(home, { recursive: true });
  const only = { ...PASSWORD_ACCOUNT, home, takesKeys: false };
  return startAccountServer({
    folder,
    account: (username) => (username === only.username ? only : undefined),
  });
}
