import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline/promises';
import { standInFolder } from './account.ts';
import { act, type Turn } from './behaviour.ts';
import { perform } from './local-work.ts';
import { sentenceOf } from './refusals.ts';

interface TerminalOptions {
  tool: Turn['tool'];
  /** Names what is remembered; a text without slashes. */
  session: string;
  resumes: boolean;
  /** Of the shells in which it runs commands. */
  environment?: NodeJS.ProcessEnv;
}

/** Talks with a person who started the tool in a terminal, until they leave. */
export async function talkInTerminal({ tool, session, resumes, environment }: TerminalOptions) {
  const folder = join(standInFolder(), 'sessions');
  const file = join(folder, `${session}.json`);
  const earlier: string[] =
    resumes && existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : [];
  const person = createInterface({ input: process.stdin, output: process.stdout });
  const asked = async (question: string) => (await person.question(question)).trim();
  person.on('close', () => process.exit(0));

  console.log(`The stand-in for ${tool}. Write #help to see what it can do, Ctrl+D to leave.`);
  if (earlier.length) console.log(`We go on after: ${earlier.at(-1)}`);
  for (;;) {
    const prompt = await asked('\n> ');
    if (!prompt) continue;
    const outcome = await act({
      tool,
      folder: process.cwd(),
      prompt,
      earlier,
      say: (piece) => process.stdout.write(piece),
      appTools: async () => [],
      instructions: '',
      callAppTool: async () => ({ failed: true, text: 'A terminal has no tools of the app.' }),
      async step(work) {
        const what = work.kind === 'command' ? work.command : `a change of ${work.file}`;
        return (await asked(`Allow ${what}? (y/n) `)) === 'y'
          ? perform(work, process.cwd(), environment)
          : undefined;
      },
      ask: async (question, answers) =>
        (await asked(`${question} (${answers.join(', ')}) `)) || undefined,
    });
    // The next question clears the line that it stands on.
    console.log();
    if (outcome !== 'complete')
      console.log(tool === 'Codex' ? 'You’ve hit your usage limit.' : sentenceOf(outcome));
    earlier.push(prompt);
    mkdirSync(folder, { recursive: true });
    writeFileSync(file, JSON.stringify(earlier));
  }
}
