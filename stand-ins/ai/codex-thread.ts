import { randomUUID } from 'node:crypto';
import { act } from './behaviour.ts';
import type { CodexLines, Json } from './codex-lines.ts';
import { shellEnvironment } from './codex-shell.ts';
import { type LocalWork, perform } from './local-work.ts';
import { picture } from './picture.ts';
import { readPrompt } from './prompt.ts';

export interface ThreadSettings {
  cwd: string;
  sandbox?: string;
  developerInstructions?: string;
  dynamicTools?: { name: string }[];
  config?: Record<string, unknown>;
}
type ContentItem = { text?: string; imageUrl?: string };
type Ending = { status: 'completed' | 'interrupted' } | { status: 'failed'; error: Json };

const USAGE_LIMIT: Ending = {
  status: 'failed',
  error: { message: 'You’ve hit your usage limit.', codexErrorInfo: 'usageLimitExceeded' },
};

/** What only reads goes through in Codex's own sandbox. The rest fails there, and the model asks for more. */
const NEEDS_MORE = /\b(?:ssh|curl|git|touch|mkdir|rm|mv|cp)\b|>(?!&|\s*\/dev\/null)/;
const OFFLINE = 'socket: Operation not permitted';

/** What a command has to begin with to be like this one: the program, and the server where it has one. */
const beginningOf = (command: string) => /^ssh -F \S+ \S+(?: --)?|^\S*/.exec(command)?.[0] ?? '';

/** One conversation. It remembers what was written before, and counts all of it. */
export function createThread(lines: CodexLines, settings: ThreadSettings) {
  const { cwd, sandbox, developerInstructions = '', dynamicTools = [] } = settings;
  const environment = shellEnvironment(settings.config ?? {});
  const threadId = randomUUID();
  const earlier: string[] = [];
  /** The beginnings of commands that the person allowed for good. */
  const rules: string[] = [];
  let mayEdit = false;
  const total = { inputTokens: 0, cachedInputTokens: 0, outputTokens: 0 };
  let interrupt = () => {};

  function count(prompt: string, answer: number) {
    const last = {
      inputTokens: Math.ceil(prompt.length / 4) + total.inputTokens,
      cachedInputTokens: total.inputTokens,
      outputTokens: Math.ceil(answer / 4),
    };
    total.inputTokens += last.inputTokens;
    total.cachedInputTokens += last.cachedInputTokens;
    total.outputTokens += last.outputTokens;
    return { total, last };
  }

  async function run(turnId: string, prompt: string) {
    const tell = (method: string, params: Json) =>
      lines.notify(method, { threadId, turnId, ...params });
    /** The message that is being written; every step of another kind ends it. */
    let message: { id: string; text: string } | undefined;
    let written = 0;
    let over = false;

    const say = (delta: string) => {
      if (over) return;
      if (!message) {
        message = { id: `msg-${randomUUID()}`, text: '' };
        tell('item/started', { item: { ...message, type: 'agentMessage' } });
      }
      message.text += delta;
      written += delta.length;
      tell('item/agentMessage/delta', { itemId: message.id, delta });
    };
    const endMessage = () => {
      if (message) tell('item/completed', { item: { ...message, type: 'agentMessage' } });
      message = undefined;
    };
    /** One step of the turn; it fails when its work comes to nothing. */
    const step = async <Result>(item: Json, work: (id: string) => Promise<Result>) => {
      endMessage();
      const id = `item-${randomUUID()}`;
      tell('item/started', { item: { ...item, id, status: 'inProgress' } });
      const result = await work(id);
      const status = result === undefined ? 'failed' : 'completed';
      const drawn = item.type === 'imageGeneration' ? { result } : {};
      if (!over) tell('item/completed', { item: { ...item, ...drawn, id, status } });
      return result;
    };
    const asks = (method: string, itemId: string, params: Json) =>
      lines.ask(method, { threadId, turnId, itemId, ...params });

    async function permitted(work: LocalWork, itemId: string, reason: string): Promise<boolean> {
      const isCommand = work.kind === 'command';
      const rule = isCommand ? beginningOf(work.command) : '';
      const { decision } = isCommand
        ? await asks('item/commandExecution/requestApproval', itemId, {
            command: work.command,
            cwd,
            reason,
            // Whoever only asks because the person wants it offers everything.
            ...(reason === OFFLINE && {
              availableDecisions: ['accept', { acceptWithRule: rule }, 'cancel'],
            }),
          })
        : await asks('item/fileChange/requestApproval', itemId, { reason });
      if (decision === 'cancel') interrupt();
      if (typeof decision === 'object') rules.push(rule);
      if (decision === 'acceptForSession' && !isCommand) mayEdit = true;
      return ['accept', 'acceptForSession'].includes(`${decision}`) || typeof decision === 'object';
    }

    /** Why the work needs the person; nothing when it can be done at once. */
    function obstacle(work: LocalWork): string | undefined {
      if (work.kind === 'edit') return mayEdit ? undefined : 'The folder can only be read.';
      const isAllowed = rules.some((rule) => work.command.startsWith(rule));
      return isAllowed || !NEEDS_MORE.test(work.command) ? undefined : OFFLINE;
    }

    const acted = act({
      tool: 'Codex',
      folder: cwd,
      prompt,
      instructions: developerInstructions,
      earlier,
      say,
      appTools: async () => dynamicTools.map(({ name }) => name),
      async callAppTool(tool, args) {
        if (!dynamicTools.some(({ name }) => name === tool))
          return { failed: true, text: `unsupported call: ${tool}` };
        return step({ type: 'dynamicToolCall', tool }, async (callId) => {
          const answer = await asks('item/tool/call', callId, { callId, tool, arguments: args });
          const [content, ...rest] = (answer.contentItems ?? []) as ContentItem[];
          return {
            failed: answer.success !== true,
            text: content?.text ?? '',
            pictures: rest.flatMap(({ imageUrl }) => imageUrl?.split('base64,')[1] ?? []),
          };
        });
      },
      async step(work, always) {
        const item =
          work.kind === 'command'
            ? { type: 'commandExecution', command: work.command, cwd }
            : { type: 'fileChange', changes: [{ path: work.file, diff: `+${work.line}` }] };
        const reason = always ? 'You asked to be asked.' : obstacle(work);
        if (reason === OFFLINE) await step(item, async () => undefined);
        return step(item, async (id) =>
          sandbox !== 'read-only' && (!reason || (await permitted(work, id, reason)))
            ? perform(work, cwd, environment)
            : undefined,
        );
      },
      async ask(question, answers) {
        const options = answers.map((label) => ({ label, description: '' }));
        const questions = [{ id: 'choice', header: 'Choice', question, options }];
        const answer = await asks('item/tool/requestUserInput', randomUUID(), { questions });
        const { choice } = (answer.answers ?? {}) as { choice?: { answers: string[] } };
        return choice?.answers[0];
      },
      draw: (words) => step({ type: 'imageGeneration' }, async () => picture(words)),
    }).then((outcome): Ending => (outcome === 'complete' ? { status: 'completed' } : USAGE_LIMIT));
    const interrupted = new Promise<Ending>((resolve) => {
      interrupt = () => resolve({ status: 'interrupted' });
    });

    const ending = await Promise.race([acted, interrupted]);
    endMessage();
    over = true;
    earlier.push(readPrompt(prompt).message);
    tell('thread/tokenUsage/updated', { tokenUsage: count(prompt, written) });
    if (ending.status === 'failed')
      tell('error', { error: ending.error, willRetry: false, turnId });
    tell('turn/completed', { turn: { id: turnId, ...ending } });
  }

  return {
    id: threadId,
    /** Answers at once; the work follows. */
    start(prompt: string): string {
      const turnId = randomUUID();
      setImmediate(() => void run(turnId, prompt));
      return turnId;
    },
    interrupt: () => interrupt(),
  };
}
