import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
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
    /** The program's script answers with these words when it is asked who is signed in. */
    signIn(answer: object = {}) {
      mkdirSync(folder, { recursive: true });
      writeFileSync(file, `${JSON.stringify(answer)}\n`);
      rmSync(join(folder, `${tool}-refuses`), { force: true });
    },
    signOut: () => rmSync(file, { force: true }),
  };
}
