import { spawn } from 'node:child_process';
import { appendFile, mkdir } from 'node:fs/promises';
import { dirname, isAbsolute, relative, resolve } from 'node:path';

export type LocalWork =
  { kind: 'command'; command: string } | { kind: 'edit'; file: string; line: string };

const LONGEST_OUTPUT = 4_000;

/** Runs the command or changes the file, and says what came of it. */
export async function perform(
  work: LocalWork,
  workingFolder: string,
  env = process.env,
): Promise<string> {
  if (work.kind === 'command') return commandOutput(work.command, workingFolder, env);
  const file = resolve(workingFolder, work.file);
  const way = relative(workingFolder, file);
  if (way.startsWith('..') || isAbsolute(way)) return `${work.file} lies outside this folder.`;
  await mkdir(dirname(file), { recursive: true });
  await appendFile(file, `${work.line}\n`);
  return `Added a line to ${way}.`;
}

const commandOutput = (command: string, folder: string, env: NodeJS.ProcessEnv) =>
  new Promise<string>((done) => {
    const child = spawn('/bin/sh', ['-c', command], {
      cwd: folder,
      env,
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
