import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createClaude } from '../../main/providers/index.ts';
import { placeAiTools, runTurn } from '../../tests/support/ai-tools.ts';

// The stand-in thinks as long as a real model does; without that, only the starts of programs would count.
const PROMPT = '#think 3\nWhat is this website?';

/** How much later a reply begins because the app starts it, and not the person in a terminal. */
export async function measure() {
  const { folder, parts } = placeAiTools();
  const claude = createClaude(parts);
  await claude.signIn(new AbortController().signal);
  const cwd = join(folder, 'work');
  mkdirSync(cwd);

  const byHand = await timed(async () => {
    const args = ['--print', '--output-format', 'stream-json', '--include-partial-messages'];
    const child = spawn(join(folder, 'claude'), args, { cwd, stdio: ['pipe', 'pipe', 'inherit'] });
    child.stdin.end(PROMPT);
    for await (const piece of child.stdout) if (String(piece).includes('text_delta')) break;
    child.kill();
    await once(child, 'exit');
  });
  const byApp = await timed(async () => {
    let heard = () => {};
    const firstWord = new Promise<void>((resolve) => {
      heard = resolve;
    });
    const selection = { provider: 'claude-code', model: 'sonnet' } as const;
    const { cancel } = await runTurn(claude, {
      selection,
      cwd,
      prompt: PROMPT,
      onEvent: ({ type }) => type === 'text' && heard(),
    });
    await firstWord;
    cancel();
  });
  return [
    {
      name: 'the first word of a reply, against the tool by hand',
      ratio: byApp / byHand,
      limit: 1.3,
    },
  ];
}

async function timed(work: () => Promise<void>) {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
