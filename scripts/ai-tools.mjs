// Puts the stand-ins for the AI tools into a folder, as programs that the app can start. Their sign-ins
// are kept beside them. `node scripts/ai-tools.mjs FOLDER` places both.
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { executable } from './set-up.mjs';

const AI_TOOLS = ['claude', 'codex'];
const VERSIONS = { claude: '2.1.300 (Claude Code)', codex: 'codex-cli 0.161.0' };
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
    // The app asks for version and sign-in before each reply, and a program of its own takes long to start.
    writeFileSync(
      program,
      `#!/bin/sh
case "$*" in
--version) echo '${VERSIONS[name]}'; exit ;;
'auth status'*)
  read -r answer 2>/dev/null <${quoted(join(folder, `${name}-signed-in`))} && echo "$answer" && exit
  echo '{"loggedIn":false,"authMethod":"none"}'
  exit 1 ;;
esac
TRELLANE_STAND_IN_FOLDER=${quoted(folder)} exec ${command} "$@"
`,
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
