import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Signed in or not, kept in the folder that the program was started from. Nobody's real account is touched. */
export function standInAccount(tool: 'claude' | 'codex') {
  const folder = process.env.TRELLANE_STAND_IN_FOLDER ?? join(tmpdir(), 'trellane-stand-ins');
  const file = join(folder, `${tool}-signed-in`);
  return {
    email: `${tool}@stand-in.example`,
    signedIn: () => existsSync(file),
    signIn() {
      mkdirSync(folder, { recursive: true });
      writeFileSync(file, '');
    },
    signOut: () => rmSync(file, { force: true }),
  };
}
