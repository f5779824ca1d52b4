/*
 * Measures how long the first word of a reply takes when the app's adapter starts an AI program,
 * against starting the same program directly. Both sides use the same folder and prompt, once for
 * Claude and once for Codex. Each pair is timed a single time, so the thinking in the prompt also
 * steadies the ratio.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { createClaude, createCodex, type ProviderAdapter } from '../../main/providers/index.ts';
import type { AiSelection } from '../../shared/runs/index.ts';
import { placeAiTools, runTurn } from '../../tests/support/ai-tools.ts';

// The stand-in thinks as long as a real model does; without that, only the starts of programs would count.
const PROMPT = '#think 3\nWhat is this website?\n';

/** How much later a reply begins because the app starts it, and not the person in a terminal. */
export async function measure() {
  const { folder, parts } = placeAiTools();
  const cwd = join(folder, 'work');
  mkdirSync(cwd);

  async function ratio(
    adapter: ProviderAdapter,
    selection: AiSelection,
    name: string,
    args: string[],
  ) {
    // Signing in comes before both times, so it burdens neither.
    await adapter.signIn(new AbortController().signal);
    const byHand = await timed(async () => {
      const child = spawn(join(folder, name), args, { cwd, stdio: ['pipe', 'pipe', 'inherit'] });
      child.stdin.write(PROMPT);
      // With `--print` the program takes its prompt from the input up to the end, so the input has
      // to be closed. The other one keeps it open.
      if (args.includes('--print')) child.stdin.end();
      for await (const piece of child.stdout) if (String(piece).includes('I am')) break;
      child.kill();
      await once(child, 'exit');
    });
    const byApp = await timed(async () => {
      // The promise hands out its resolver at once, so `heard` is in place before the turn can
      // send an event. Later pieces of text call it again without effect.
      let heard = () => {};
      const firstWord = new Promise<void>((resolve) => {
        heard = resolve;
      });
      const { cancel } = await runTurn(adapter, {
        selection,
        cwd,
        prompt: PROMPT,
        onEvent: ({ type }) => type === 'text' && heard(),
      });
      await firstWord;
      cancel();
    });
    return {
      name: `the first word of a reply, against ${name} by hand`,
      ratio: byApp / byHand,
      limit: 1.3,
    };
  }

  const stream = ['--print', '--output-format', 'stream-json', '--include-partial-messages'];
  // The two are awaited in turn, so the programs never compete for the processor.
  return [
    await ratio(
      createClaude(parts),
      { provider: 'claude-code', model: 'sonnet' },
      'claude',
      stream,
    ),
    await ratio(createCodex(parts), { provider: 'codex', model: 'gpt-5.1-codex' }, 'codex', []),
  ];
}

async function timed(work: () => Promise<void>) {
  const start = performance.now();
  await work();
  return performance.now() - start;
}
