import { spawn } from 'node:child_process';
import { appendFile, mkdir } from 'node:fs/promises';
import { dirname, isAbsolute, relative, resolve } from 'node:path';

export type LocalWork =
  | { kind: 'command'; command: string }
  /** The file lies in the working folder, or in another one that is named. */
  | { kind: 'edit'; file: string; line: string; folder?: string };

const LONGEST_OUTPUT = 4_000;

/** Runs the command or changes the file, and says what came of it. */
export async function perform(work: LocalWork, workingFolder: string): Promise<string> {
  if (work.kind === 'command') return commandOutput(work.command, workingFolder);
  const { folder = workingFolder } = work;
  const file = resolve(folder, work.file);
  const way = relative(folder, file);
  if (way.startsWith('..') || isAbsolute(way)) return `${work.file} lies outside this folder.`;
  await mkdir(dirname(file), { recursive: true });
  await appendFile(file, `${work.line}\n`);
  return `Added a line to ${way}.`;
}

const commandOutput = (command: string, folder: string) =>
  new Promise<string>((done) => {
    const child = spawn('/bin/sh', ['-c', command], {
      cwd: folder,
      stdio: ['ignore', 'pipe', 'pipe'],
    });
    let output = '';
    for (const stream of [child.stdout, child.stderr])
      stream.setEncoding('utf8').on('data', (text: string) => {
        output = (output + text).slice(0, LONGEST_OUTPUT);
      });
    child.on('exit', (code) => done(output.trimEnd() || `Ended with code ${code}.`));
    child.on('error', (error) => done(error.message));
  });
