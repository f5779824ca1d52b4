import { spawnSync } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';

const hasShellCheck = !spawnSync('shellcheck', ['--version']).error;

interface Commands {
  file: string;
  text: string;
  /** The line of their file above which they begin. */
  above: number;
}

const linesOf = (text: string) => text.split('\n').length - 1;

/** These commands, and each text in them that they give to another shell. */
function withInner({ file, text, above }: Commands): Commands[] {
  const inner = [
    ...text.matchAll(/(?<=^.*<<"(END|SERVER)".*\n)(?!<\?php)[\s\S]*?(?=^\1$)/gm),
    ...text.matchAll(/(?<=^\w+=(')\n)[^']*(?=^'$)/gm),
  ];
  return [
    { file, text, above },
    ...inner.flatMap((found) =>
      withInner({ file, text: found[0], above: above + linesOf(text.slice(0, found.index)) }),
    ),
  ];
}

/** All that a file has a shell run. */
function commandsIn(file: string): Commands[] {
  const text = readFileSync(file, 'utf8');
  if (file.endsWith('.sh')) return withInner({ file, text, above: 0 });
  return [...text.matchAll(/(?<=^( *)```(?:sh|bash)\n)[\s\S]*?(?=^\1```$)/gm)].flatMap((block) =>
    withInner({ file, text: block[0], above: linesOf(text.slice(0, block.index)) }),
  );
}

test.skipIf(!hasShellCheck)(
  'ShellCheck finds no fault in what runs on servers',
  () => {
    const documents = readdirSync('content/files', { recursive: true, encoding: 'utf8' })
      .filter((file) => /\.(md|sh)$/.test(file))
      .map((file) => join('content/files', file));
    const sources = [...documents, 'scripts/update-service.sh'];
    // Below the project, whose rules count there. Faults keep the lines of their own file.
    const folder = mkdtempSync(resolve('node_modules/.commands-'));
    const texts = sources.flatMap(commandsIn).map(({ file, text, above }, number) => {
      const name = join(folder, `${number}.sh`);
      writeFileSync(name, '\n'.repeat(above) + text);
      return { file, name };
    });
    const { stdout, stderr } = spawnSync(
      'shellcheck',
      ['--shell=bash', '--check-sourced', '--format=gcc', ...texts.map(({ name }) => name)],
      { encoding: 'utf8' },
    );
    rmSync(folder, { recursive: true });
    const faults = `${stdout}${stderr}`.split('\n').filter(Boolean);
    const named = faults.map((fault) => {
      const found = texts.find(({ name }) => fault.startsWith(`${name}:`));
      return found ? fault.replace(found.name, found.file) : fault;
    });
    expect([...new Set(named)]).toEqual([]);
  },
  300_000,
);
