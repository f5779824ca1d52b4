import { execFile } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

const quoted = (text: string) => `"${text.replace(/(["\\`$])/g, '\\$1')}"`;

/**
 * Tells a Linux desktop which program opens links of a scheme. Where there is no desktop nobody could follow
 * such a link, so nothing is written.
 */
export function registerScheme(scheme: string, program: string[]): boolean {
  if (process.platform !== 'linux' || !process.env.XDG_CURRENT_DESKTOP) return false;
  const folder = join(process.env.XDG_DATA_HOME || join(homedir(), '.local/share'), 'applications');
  const name = `${scheme}.development.desktop`;
  const command = program.map(quoted).join(' ');
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    join(folder, name),
    `[Desktop Entry]\nType=Application\nName=Trellane (development)\nNoDisplay=true\nExec=${command} %u\nMimeType=x-scheme-handler/${scheme};\n`,
  );
  execFile('xdg-mime', ['default', name, `x-scheme-handler/${scheme}`], () => {});
  return true;
}
