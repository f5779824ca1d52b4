import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import type { AiSelection } from '../../shared/runs/index.ts';
import { placeAiTools } from '../../tests/support/ai-tools.ts';
import { startSignedIn } from '../../tests/support/signed-in-app.ts';
import { ratioOf } from '../measuring.ts';

// The stand-in thinks as long as a real model does; without that, only the starts of programs would count.
export const THINK = '#think 3\nWhat is this website?\n';
const TELL_TIME = '#time 10';

const STREAM = ['--print', '--output-format', 'stream-json', '--include-partial-messages'];
const TOOLS: { program: string; args: string[]; selection: AiSelection }[] = [
  {
    program: 'claude',
    args: STREAM,
    selection: { provider: 'claude-code', model: 'sonnet' },
  },
  { program: 'codex', args: [], selection: { provider: 'codex', model: 'gpt-5.1-codex' } },
];

/** A reply begins about as soon as in a terminal, and others beside it do not slow it down. */
export async function measure() {
  const { folder } = placeAiTools();
  const cwd = join(folder, 'work');
  mkdirSync(cwd);
  const { app, cloud, stop } = await startSignedIn({ TRELLANE_AI_TOOLS: folder });
  const { id: site, workspace_id: org } = await cloud.database
    .selectFrom('websites')
    .select(['id', 'workspace_id'])
    .where('name', '=', 'Harbor Bakery')
    .executeTakeFirstOrThrow();
  const answered = (chats: string[], message: string, selection: AiSelection) =>
    app.page.evaluate(replies, { org, chats, message, selection });

  const results = [];
  for (const { program, args, selection } of TOOLS) {
    await app.page.evaluate((id) => window.trellane?.connectProvider(id), selection.provider);
    const chats = await app.page.evaluate(newChats, { org, site, count: 10 });
    const [first = ''] = chats;
    results.push({
      name: `the first word of a conversation, against ${program} by hand`,
      // The first message of a conversation, which has neither a folder nor a running tool yet.
      ratio: await ratioOf(
        async (turn) => (await answered([chats[turn] ?? ''], THINK, selection)).firstWord,
        () => firstWordByHand(join(folder, program), args, cwd),
        3,
      ),
      limit: 1.2,
    });
    const alone = await answered([first], TELL_TIME, selection);
    const together = await answered(chats, TELL_TIME, selection);
    results.push({
      name: `the way of a word from ${program} to the window with ten replies at once, to one`,
      ratio: together.delay / alone.delay,
      limit: 2,
    });
  }
  await stop();
  return results;
}

async function firstWordByHand(program: string, args: string[], cwd: string) {
  const start = performance.now();
  const child = spawn(program, args, { cwd, stdio: ['pipe', 'pipe', 'inherit'] });
  child.stdin.write(THINK);
  if (args.includes('--print')) child.stdin.end();
  for await (const piece of child.stdout) if (String(piece).includes('I am')) break;
  const time = performance.now() - start;
  child.kill();
  await once(child, 'exit');
  return time;
}

// These run in the page.

interface Replies {
  org: string;
  chats: string[];
  message: string;
  selection: AiSelection;
}

export async function newChats({ org, site, count }: { org: string; site: string; count: number }) {
  const chats: string[] = [];
  while (chats.length < count) {
    const path = `/api/workspaces/${org}/chats`;
    const body = { title: 'Measured', siteId: site };
    const chat = await window.trellane?.api({ method: 'POST', path, body });
    chats.push((chat as { id: string }).id);
  }
  return chats;
}

/**
 * Sends the message to each conversation and waits for all replies. Answers the time until the first word,
 * and how long a written time was on its way here while all of them were writing.
 */
export async function replies({ org, chats, message, selection }: Replies) {
  const app = window.trellane;
  if (!app) throw new Error('The window has no bridge.');
  const running = new Set<string>();
  const writing = new Set<string>();
  const delays: number[] = [];
  let firstWord = 0;
  let start = 0;
  const ended = new Promise<void>((resolve) => {
    app.onRunEvent((event) => {
      if (!running.has(event.runId)) return;
      if (event.type === 'text') {
        firstWord ||= performance.now() - start;
        writing.add(event.runId);
        const written = Number(event.text.slice(-14));
        if (written && writing.size === chats.length) delays.push(Date.now() - written);
      }
      if (event.type === 'done') {
        running.delete(event.runId);
        writing.delete(event.runId);
        if (!running.size) resolve();
      }
    });
  });
  const inputs = [];
  for (const chatId of chats) {
    const messageId = crypto.randomUUID();
    const path = `/api/workspaces/${org}/chats/${chatId}/messages`;
    const body = { id: messageId, role: 'user', content: message, images: [], provider: null };
    await app.api({ method: 'POST', path, body: { ...body, status: 'complete' } });
    inputs.push({ runId: crypto.randomUUID(), orgId: org, chatId, messageId, selection });
  }
  start = performance.now();
  for (const { runId } of inputs) running.add(runId);
  await Promise.all(inputs.map((input) => app.run(input)));
  await ended;
  // A clock of whole milliseconds has no useful median; the extremes belong to the rest of the computer.
  const quarter = Math.floor(delays.length / 4);
  const middle = delays.toSorted((one, other) => one - other).slice(quarter, -quarter || undefined);
  const delay = middle.reduce((sum, time) => sum + time, 0) / middle.length;
  return { firstWord, delay };
}
