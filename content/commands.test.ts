import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';

const hasShellCheck = !spawnSync('shellcheck', ['--version']).error;

interface Commands {
  text: string;
  /** The line of their file above which they begin. */
  above: number;
}

const linesOf = (text: string) => text.split('\n').length - 1;

/** These commands, and each text in them that they give to another shell. */
function withInner({ text, above }: Commands): Commands[] {
  const inner = [
    ...text.matchAll(/(?<=^.*<<"(END|SERVER)".*\n)(?!<\?php)[\s\S]*?(?=^\1$)/gm),
    ...text.matchAll(/(?<=^\w+=(')\n)[^']*(?=^'$)/gm),
  ];
  return [
    { text, above },
    ...inner.flatMap((found) =>
      withInner({ text: found[0], above: above + linesOf(text.slice(0, found.index)) }),
    ),
  ];
}

/** All that a file has a shell run. */
function commandsIn(file: string): Commands[] {
  const text = readFileSync(file, 'utf8');
  if (file.endsWith('.sh')) return withInner({ text, above: 0 });
  return [...text.matchAll(/(?<=^( *)```(?:sh|bash)\n)[\s\S]*?(?=^\1```$)/gm)].flatMap((block) =>
    withInner({ text: block[0], above: linesOf(text.slice(0, block.index)) }),
  );
}

/** What ShellCheck finds there and in the files of shared/ that are put into it, by file and line. */
function faultsIn(file: string): string[] {
  return commandsIn(file).flatMap(({ text, above }) => {
    const { stdout, stderr } = spawnSync(
      'shellcheck',
      ['--shell=bash', '--check-sourced', '--format=gcc', '-'],
      { input: '\n'.repeat(above) + text, encoding: 'utf8' },
    );
    return `${stdout}${stderr}`.trim().replace(/^-:/gm, `${file}:`).split('\n').filter(Boolean);
  });
}

test.skipIf(!hasShellCheck)('ShellCheck finds no fault in what runs on servers', () => {
  const documents = readdirSync('content/files', { recursive: true, encoding: 'utf8' })
    .filter((file) => /\.(md|sh)$/.test(file))
    .map((file) => join('content/files', file));
  const faults = [...documents, 'scripts/update-service.sh'].flatMap(faultsIn);
  expect([...new Set(faults)]).toEqual([]);
});
