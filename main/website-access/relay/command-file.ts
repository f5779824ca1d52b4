import { readFileSync, realpathSync, statSync } from 'node:fs';
import { isAbsolute, join, relative } from 'node:path';

/**
 * A server command can be named instead of written: this word, and the file that holds it. Every shell hands that on as
 * it stands, while PowerShell, `cmd` and Git Bash each change quotes and other signs in their own way.
 */
export const COMMAND_FILE = 'trellane-command';

const LARGEST = 1024 * 1024;
const named = new RegExp(`^\\s*${COMMAND_FILE}\\s+(\\S+)\\s*$`);
const mentioned = new RegExp(`\\b${COMMAND_FILE}\\s+["']?([^\\s"']+)`, 'g');

/** What the server is to run for a command of an SSH client that works in this folder. Fails with a sentence. */
export function writtenCommand(command: string, workplace: string): string {
  const [, file] = named.exec(command) ?? [];
  return file === undefined ? command : textOf(file, workplace);
}

/** What a line for this computer's shell has a server run out of files; nothing where it names none. */
export function commandsBehind(line: unknown, workplace: string): string | undefined {
  if (typeof line !== 'string') return undefined;
  const texts = [...line.matchAll(mentioned)].map(([, file = '']) => {
    try {
      return textOf(file, workplace);
    } catch (error) {
      return (error as Error).message;
    }
  });
  return texts.join('\n\n') || undefined;
}

/** The app may read more than a program that works in the folder, so it reads nothing elsewhere for one. */
function textOf(file: string, workplace: string): string {
  try {
    const folder = realpathSync(workplace);
    const path = realpathSync(join(folder, file.replaceAll('\\', '/')));
    const way = relative(folder, path);
    const { size } = statSync(path);
    if (way.startsWith('..') || isAbsolute(way) || size > LARGEST) throw new Error(way);
    // Editors for Windows put a mark before a text, and end its lines in their own way.
    const text = new TextDecoder('utf-8', { fatal: true }).decode(readFileSync(path));
    return text.replaceAll('\r\n', '\n');
  } catch {
    throw new Error(
      `No command was started: ${file} is no readable UTF-8 file in your working folder. Write the command there with your file tool first.`,
    );
  }
}
