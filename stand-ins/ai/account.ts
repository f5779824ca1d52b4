import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** The folder that the stand-ins were started from, where they keep what they must remember. */
export const standInFolder = () =>
  process.env.TRELLANE_STAND_IN_FOLDER ?? join(tmpdir(), 'trellane-stand-ins');

/** Signed in or not. Nobody's real account is touched. */
export function standInAccount(tool: 'claude' | 'codex') {
  const folder = standInFolder();
  const file = join(folder, `${tool}-signed-in`);
  return {
    email: `${tool}@stand-in.example`,
    signedIn: () => existsSync(file),
    /** Whether it is an account that pays by use, of which only a key is known. */
    hasKey: () => existsSync(file) && readFileSync(file, 'utf8') === 'key',
    signIn(by: 'subscription' | 'key' = 'subscription') {
      mkdirSync(folder, { recursive: true });
      writeFileSync(file, by);
    },
    signOut: () => rmSync(file, { force: true }),
  };
}
