import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { act } from './behaviour.ts';
import { messageStream, print } from './claude-output.ts';
import { inputEnded } from './input.ts';
import { type LocalWork, perform } from './local-work.ts';
import { readPrompt } from './prompt.ts';
import { toolServer } from './tool-server.ts';
import { until } from './until.ts';

type Json = Record<string, unknown>;

interface ClaudeRun {
  /** The value of a switch on the command line. */
  option(name: string): string | undefined;
  /** The beginnings of commands that run without a question. */
  allowedCommands: string[];
  permissionMode: string | undefined;
}

const UNCHECKED =
  'Auto mode is unavailable: its safety check does not run for this session, so Bash was not run.';
/** How a turn ends in which that has happened: as an error, though nothing is wrong with the account. */
const uncheckedEnd = (denials: Json[]) => ({
  is_error: true,
  permission_denials: denials.map((denial) => ({
    ...denial,
    auto_mode_unchecked: 'no_check_in_session',
  })),
  errors: [
    'Auto mode could not check some actions Claude tried, so they did not run: Bash. To run them, use another permission mode. [auto_mode_unchecked]',
  ],
});

/** Answers one prompt after another, and remembers what was written before. */
export async function runClaude({ option, allowedCommands, permissionMode }: ClaudeRun) {
  const instructionsFile = option('--append-system-prompt-file');
  const instructions = instructionsFile ? readFileSync(instructionsFile, 'utf8') : '';
  const tools = toolServer(option('--mcp-config'));
  const person = createPerson();
  const earlier: string[] = [];
  /** Commands that the person allowed for good. */
  const allowed = new Set<string>();
  let auto = permissionMode === 'auto';
  let checks = true;
  /** The commands that the automatic mode has refused: told to, the model runs them again. */
  let refused: string[] = [];
  const runsUnasked = (work: LocalWork) =>
    work.kind === 'command'
      ? isOneCommand(work.command) &&
        allowedCommands.some((start) => `${work.command} `.startsWith(`${start} `))
      : permissionMode === 'acceptEdits';

  async function permitted(work: LocalWork, toolId: string, asks: boolean): Promise<boolean> {
    const { name, input } = described(work);
    if (!asks && (auto || runsUnasked(work) || allowed.has(JSON.stringify(input)))) return true;
    const answer = await person.asked({
      subtype: 'can_use_tool',
      tool_name: name,
      tool_use_id: toolId,
      input,
      permission_suggestions:
        work.kind === 'command'
          ? [
              {
                type: 'addRules',
                behavior: 'allow',
                destination: 'localSettings',
                rules: [{ toolName: name, ruleContent: `${work.command}:*` }],
              },
            ]
          : [],
    });
    const changes = Array.isArray(answer.updatedPermissions) ? answer.updatedPermissions : [];
    if (changes.some((change) => change.type === 'setMode' && change.mode === 'auto')) auto = true;
    if (changes.some((change) => change.type === 'addRules')) allowed.add(JSON.stringify(input));
    return answer.behavior === 'allow';
  }

  let last = Promise.resolve();
  const sessionId = option('--session-id') ?? randomUUID();

  /** What ends in the background is told at once, and spoken of when nothing else is said: in a turn of its own. */
  async function leaveRunning(toolId: string, end: string, prompt: string) {
    const task = { task_id: randomUUID().slice(0, 8), tool_use_id: toolId };
    print({ type: 'system', subtype: 'background_tasks_changed', tasks: [task] });
    void until(end).then(() => {
      const status = 'completed';
      print({ type: 'system', subtype: 'task_updated', ...task, patch: { status } });
      print({ type: 'system', subtype: 'task_notification', ...task, status, summary: 'It ended' });
      print({ type: 'system', subtype: 'background_tasks_changed', tasks: [] });
      const origin = { kind: 'task-notification', producer: 'background', runId: randomUUID() };
      last = last.then(() => turn(prompt, { origin }));
    });
    return { failed: false, text: `Command running in background with ID: ${task.task_id}` };
  }

  async function turn(given: string, cause?: { origin: Json }) {
    print({ type: 'system', subtype: 'init', session_id: sessionId });
    const denials: Json[] = [];
    const again = refused.map((command) => `#command ${command}`);
    refused = [];
    const prompt = again.length ? again.join('\n') : given;
    const stream = messageStream(prompt.length);
    const asStep = async <Result extends { failed: boolean; text: string } | undefined>(
      name: string,
      input: Json,
      work: (id: string) => Promise<Result>,
    ) => {
      const id = `toolu_${randomUUID()}`;
      stream.toolBegins(id, name, input);
      const result = await work(id);
      stream.toolEnds(id, result?.failed ?? true, result?.text ?? 'Refused.');
      return result;
    };

    const outcome = await act({
      tool: 'Claude Code',
      model: option('--model'),
      folder: process.cwd(),
      prompt,
      instructions,
      earlier,
      say: stream.say,
      appTools: tools.names,
      callAppTool: (name, args) =>
        asStep(`mcp__trellane__${name}`, { args }, () => tools.call(name, args)),
      async step(work, asks) {
        const { name, input } = described(work);
        const result = await asStep(name, input, async (id) => {
          if (work.kind === 'command' && auto && !checks) {
            refused.push(work.command);
            denials.push({ tool_name: name, tool_use_id: id, tool_input: input });
            print({ type: 'system', subtype: 'informational', content: UNCHECKED });
            print({
              type: 'system',
              subtype: 'permission_denied',
              tool_name: name,
              decision_reason_type: 'classifier',
              decision_reason_code: 'auto_mode_no_check_in_session',
            });
            return { failed: true, text: UNCHECKED };
          }
          return (await permitted(work, id, asks))
            ? { failed: false, text: await perform(work, process.cwd()) }
            : undefined;
        });
        return result?.text;
      },
      async ask(question, answers) {
        const input = { questions: [{ question, options: answers.map((label) => ({ label })) }] };
        const result = await asStep('AskUserQuestion', input, async () => {
          const answer = await person.asked({
            subtype: 'can_use_tool',
            tool_name: 'AskUserQuestion',
            input,
          });
          const { answers: given } = (answer.updatedInput ?? {}) as { answers?: Json };
          return answer.behavior === 'allow'
            ? { failed: false, text: String(given?.[question] ?? '') }
            : undefined;
        });
        return result?.text;
      },
      loseSafetyCheck() {
        checks = false;
      },
      leaveRunning: (end, next) =>
        asStep('Bash', { command: `wait ${end}`, run_in_background: true }, (id) =>
          leaveRunning(id, end, next),
        ),
    });
    if (!cause) earlier.push(readPrompt(prompt).message);
    if (outcome === 'complete')
      stream.end({ ...cause, ...(denials.length && uncheckedEnd(denials)) });
    else stream.refuse(outcome);
  }

  await tools.started();
  if (option('--input-format') !== 'stream-json') return turn(await text(process.stdin));

  for await (const line of createInterface({ input: process.stdin })) {
    const frame = JSON.parse(line);
    if (frame.type === 'control_response') person.answers(frame.response);
    if (frame.type === 'control_request' && frame.request.subtype === 'set_permission_mode') {
      auto = frame.request.mode === 'auto';
      const response = { subtype: 'success', request_id: frame.request_id };
      print({ type: 'control_response', response });
    }
    if (frame.type === 'user') last = last.then(() => turn(spoken(frame.message.content)));
  }
  inputEnded();
}

/** A rule allows a command alone, and nothing that stands behind or around it. */
const isOneCommand = (line: string) =>
  !/[;&|<>`\n]|\$\(/.test(line.replace(/'[^']*'|"[^"]*"/g, ''));

/** The person, who answers through the app. */
function createPerson() {
  const waiting = new Map<string, (answer: Json) => void>();
  return {
    asked(request: Json): Promise<Json> {
      const id = randomUUID();
      print({ type: 'control_request', request_id: id, request });
      return new Promise((resolve) => waiting.set(id, resolve));
    },
    /** A refusal of the app counts as a no. */
    answers(response: { request_id: string; subtype: string; response?: Json }) {
      waiting.get(response.request_id)?.(response.response ?? {});
      waiting.delete(response.request_id);
    },
  };
}

function described(work: LocalWork): { name: string; input: Json } {
  return work.kind === 'command'
    ? { name: 'Bash', input: { command: work.command, description: 'Does what you asked for' } }
    : { name: 'Edit', input: { file_path: work.file, new_string: work.line } };
}

/** The text of a message; the images that follow it stay unseen. */
const spoken = (content: string | { type: string; text?: string }[]): string =>
  typeof content === 'string' ? content : (content[0]?.text ?? '');
