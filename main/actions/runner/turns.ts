import type { ActionReport } from '../../../shared/action-report.ts';
import {
  type ActionQuestion,
  type attemptRequests,
  type InputOf,
  MODEL_UNAVAILABLE,
} from '../../../shared/cloud/index.ts';
import { type Asker, WAITING_FOR_COMMAND } from '../../../shared/runs/index.ts';
import type { Hold, ProviderRunOptions, SessionDescriptor } from '../../ai/providers/index.ts';
import { UNATTENDED_COMMAND_LIMIT, whileToolIsHeld } from '../../website-access/commands/index.ts';
import { type Attempt, INTERRUPTED } from './attempt.ts';
import {
  firstPrompt,
  followUpPrompt,
  LOOKING,
  onlyLooks,
  type PromptFacts,
  reportAgainPrompt,
} from './prompt.ts';
import { showQuestion } from './questions.ts';
import { repeatsQuestion } from './repeats.ts';
import { isUnfinished, reportIn, reportText, taskProgressText } from './report.ts';
import { inOwnSource } from './source.ts';

const MOST_TURNS = 20;

const WORK = {
  generate: 'skill assessment',
  prepare: 'source preparation',
  execute: 'implementation',
  qa: 'independent QA',
} as const;

interface AgentWork {
  /** What stays the same from turn to turn. */
  run: Pick<ProviderRunOptions, 'selection' | 'tool' | 'cwd' | 'instructions' | 'tools'>;
  chatId: string;
  /** What the person knows the work by when its AI asks them. */
  asker: Asker;
  /** What every report ends with. */
  note: string;
  facts: PromptFacts;
}

/** Has the agent work until nobody has written to it any more. Answers its last report. */
export async function workWithAgent(attempt: Attempt, work: AgentWork): Promise<ActionReport> {
  const { task, view, stage, commands, finished, words } = attempt;
  const { facts } = work;
  let prompt = firstPrompt(facts, await words.take(false));
  let previousMessageId: string | undefined;
  await stage(`Starting ${WORK[task.phase]} for ${task.title}.`);

  for (let turn = 1; ; turn++) {
    await facts.localRuntime?.recheck();
    attempt.signal.throwIfAborted();
    if (turn > 1) {
      await view.nextMessage('Reading your follow-up and continuing the approved task.');
      attempt.signal.throwIfAborted();
    }
    const turned = await runReportedTurn(attempt, work, { prompt, previousMessageId });
    const { waited, question } = turned;
    const report = await withRepeats(attempt, work, turned.report);
    await keepReport(attempt, report, question);
    const notes = [commands.waitedNote(waited, 'task'), work.note];
    await view.complete(reportText(report, notes));
    attempt.signal.throwIfAborted();

    const followUps = await words.take(true);
    if (!followUps.length) return report;
    await finished.forget();
    if (turn === MOST_TURNS)
      throw new Error('Follow-up limit reached; review the conversation before retrying.');
    // An AI tool that was stopped has forgotten the rest.
    prompt = question
      ? firstPrompt({ ...facts, task: { ...facts.task, question } }, followUps)
      : followUpPrompt(facts, report, followUps);
    previousMessageId = question ? undefined : view.id();
  }
}

/** No limit of the AI and no closed app loses it from then on. A prepared change counts with its files. */
async function keepReport(
  { task, place, finished }: Attempt,
  report: ActionReport,
  question?: ActionQuestion,
) {
  const body = { attempt: task.attempt, report, ...(question && { question }) };
  if (task.phase !== 'prepare' || isUnfinished(report))
    await finished.keep({ kind: 'report', input: { ...place, body } });
}

/** Where nobody can read the report, or it leaves something out, the same session is asked once for that alone: its work is done. */
async function runReportedTurn(
  attempt: Attempt,
  work: AgentWork,
  asked: Asked,
): Promise<Omit<Turn, 'text'> & { report: ActionReport }> {
  const { phase } = attempt.task;
  const { text, waited, question } = await runTurn(attempt, work, asked);
  if (question) return { report: unansweredReport(text, question), waited, question };
  const first = reportIn(text, phase);
  if (first.problem === undefined) return { report: first.report, waited, question };
  if (first.report) await keepReport(attempt, first.report);
  const second = reportIn(
    await askAgain(attempt, work, reportAgainPrompt(first.problem, text)),
    phase,
  );
  // Some answer with the rest alone.
  const isWhole =
    second.report && second.report.findings.length >= (first.report?.findings.length ?? 0);
  const report = isWhole ? second.report : first.report;
  if (!report) throw new Error('Agent did not return a complete structured task report.');
  return { report, waited, question };
}

/** Only the agent that has just looked can tell whether a finding is what people have said no to. */
async function withRepeats(attempt: Attempt, work: AgentWork, report: ActionReport) {
  const question = repeatsQuestion(report, attempt.task.recovery);
  if (!question) return report;
  await keepReport(attempt, question.answered(''));
  return question.answered(await askAgain(attempt, work, question.prompt));
}

/** One more turn of the same session, whose work is done. Where it breaks off, the report counts that is kept. */
async function askAgain(attempt: Attempt, work: AgentWork, prompt: string): Promise<string> {
  const { signal, view, finished } = attempt;
  signal.throwIfAborted();
  return runTurn(attempt, work, { prompt, previousMessageId: view.id() }).then(
    ({ text }) => text,
    (error) => {
      if (signal.aborted || !finished.isKept()) throw error;
      return '';
    },
  );
}

/** Of a turn that was ended because nobody has answered it. */
const unansweredReport = (said: string, { text }: ActionQuestion): ActionReport => ({
  summary: taskProgressText(said) || 'Nobody has answered for ten minutes, and other work waits.',
  findings: [],
  checks: [],
  disposition: 'waiting_for_user',
  question: text,
});

/** Why the AI tool gave a turn up. */
export class TurnFailure extends Error {
  /** As the service hears of it; nothing where another try may help. */
  readonly hold: Pick<InputOf<typeof attemptRequests.fail>['body'], keyof Hold> | undefined;

  constructor({ message, limitedUntil, ofModel, ended }: { message: string } & Hold) {
    super(message || INTERRUPTED);
    if (limitedUntil)
      this.hold = {
        limitedUntil: new Date(limitedUntil).toISOString(),
        ...(ofModel && { ofModel }),
      };
    if (ended) this.hold = { ended };
  }
}

interface Asked {
  prompt: string;
  previousMessageId: string | undefined;
}

interface Turn {
  text: string;
  waited: string[];
  /** That it was ended with, as nobody has answered. */
  question: ActionQuestion | undefined;
}

/** One turn of the AI tool, with all that it has left running on the website. */
async function runTurn(
  attempt: Attempt,
  { run, chatId, asker }: AgentWork,
  { prompt, previousMessageId }: Asked,
) {
  const { options, sessionKey: key, task, view, questions } = attempt;
  const { aiTools, interaction } = options;
  const session: SessionDescriptor = {
    key,
    orgId: options.orgId,
    chatId,
    promptWhenContinued: prompt,
    nextMessageId: view.id(),
    ...(previousMessageId && { previousMessageId }),
  };
  const stopTelling = view.begin();
  const unanswered = questions.inTurn();
  const signal = AbortSignal.any([attempt.signal, unanswered]);
  try {
    return await new Promise<Turn>((resolve, reject) => {
      let failure: Error | undefined;
      const turn: ProviderRunOptions = {
        ...run,
        prompt,
        session,
        signal,
        ...(onlyLooks(task) ? { mode: 'study', nativeContext: LOOKING } : { mode: 'project' }),
        onEvent(event) {
          if (event.type === 'text') {
            const text = taskProgressText(event.text);
            if (text) view.note({ text });
          } else if (event.type === 'activity') {
            const { id, name, state } = event;
            view.note({ step: { id, name, state } });
          } else if (event.type === 'error')
            // A round goes on to a runner whose account has it.
            failure =
              event.lacksModel && task.phase === 'generate'
                ? new Error(MODEL_UNAVAILABLE)
                : new TurnFailure(event);
          else if (event.type === 'done') {
            const question = attempt.signal.aborted ? undefined : unanswered.reason;
            if (!question && (failure || event.canceled))
              return reject(failure ?? new Error(INTERRUPTED));
            whileToolIsHeld(aiTools, session, () => untilCommandsEnd(attempt)).then(
              (waited) => resolve({ text: event.text, waited, question }),
              reject,
            );
          }
        },
        ...(interaction && {
          onInteraction: (method, params) =>
            questions.ask(
              {
                signal,
                retainPermissionScope: () => aiTools.retainPermissionScope(key),
                send: showQuestion(attempt, asker),
                mayWrite: task.phase === 'prepare' ? inOwnSource(run.cwd) : undefined,
              },
              (own) => aiTools.providerInteraction(method, params, own),
            ),
        }),
      };
      aiTools.startTurn(turn).catch(reject);
    });
  } catch (error) {
    if (attempt.signal.aborted || !unanswered.aborted) throw error;
    return { text: '', waited: [], question: unanswered.reason };
  } finally {
    stopTelling();
  }
}

async function untilCommandsEnd({ options, view, commands, signal }: Attempt): Promise<string[]> {
  const step = { id: 'command-wait', name: WAITING_FOR_COMMAND };
  const waited = await commands.ended({
    signal,
    limit: options.commandWaitLimit ?? UNATTENDED_COMMAND_LIMIT,
    waiting: () => void view.step({ ...step, state: 'running' }),
  });
  signal.throwIfAborted();
  if (commands.running().length)
    throw new Error(
      'A website command was still running long after the report was written. Trellane stopped it and its result is unknown: check the website before running this task again.',
    );
  if (waited.length) await view.step({ ...step, state: 'complete' });
  return waited;
}
