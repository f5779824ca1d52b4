// Puts the stand-ins for the AI tools into a folder, as programs that the app can start. Their sign-ins
// are kept beside them. `node scripts/ai-tools.mjs FOLDER` places both.
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { executable } from './set-up.mjs';

const AI_TOOLS = ['claude', 'codex'];
const standIn = (name) => fileURLToPath(new URL(`../dist/stand-ins/${name}.js`, import.meta.url));
const quoted = (text) => `'${text.replaceAll("'", "'\\''")}'`;

export function placeStandIns(folder, names = AI_TOOLS) {
  mkdirSync(folder, { recursive: true });
  for (const name of AI_TOOLS) {
    const program = join(folder, name);
    rmSync(program, { force: true });
    if (!names.includes(name) || !existsSync(standIn(name))) continue;
    // The switch changes nothing; by it the command line tells whose stand-in this is.
    const marked = `--diagnostic-dir=${folder}`;
    const command = [process.execPath, marked, standIn(name)].map(quoted).join(' ');
    writeFileSync(
      program,
      `#!/bin/sh\nTRELLANE_STAND_IN_FOLDER=${quoted(folder)} exec ${command} "$@"\n`,
      { mode: 0o755 },
    );
  }
}

/** The AI tools that the person has not installed where the app looks for them. */
export function missingTools() {
  const folders = [join(homedir(), '.local/bin'), '/opt/homebrew/bin', '/usr/local/bin'];
  return AI_TOOLS.filter((name) => !folders.some((folder) => executable(join(folder, name))));
}

if (process.argv[1] === fileURLToPath(import.meta.url)) placeStandIns(process.argv[2]);
