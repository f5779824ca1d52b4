import { z } from 'zod';
import { parsedJson } from '../../shared/parsed.ts';

const record = z.looseObject({
  conversation: z
    .array(
      z.looseObject({
        role: z.string(),
        content: z.string(),
        outcome: z.string().optional(),
        ended: z.string().optional(),
        leftOut: z.string().optional(),
      }),
    )
    .optional(),
  /** What other replies have begun on the website. */
  commandsStillRunning: z.array(z.looseObject({ command: z.string().optional() })).optional(),
  /** Asked of a connector, which answers with one of them. */
  admittedActions: z.array(z.string()).nonempty().optional(),
  website: z.looseObject({ name: z.string(), url: z.string() }).nullish(),
  location: z.looseObject({ workspaceId: z.string() }).optional(),
  /** What was wrong with the report of an Action that is done. */
  problem: z.string().optional(),
  /** What people have said no to, and what a look has found that may be the same. */
  declinedOrPutOff: z.array(z.looseObject({ id: z.string(), title: z.string() })).optional(),
  findings: z.array(z.looseObject({ number: z.number(), title: z.string() })).optional(),
});

/** An Action that is being carried out; only that is to end with a report. */
const actionRecord = z.looseObject({
  task: z.looseObject({
    title: z.string(),
    details: z.string(),
    acceptance: z.string(),
    phase: z.enum(['generate', 'prepare', 'execute', 'qa']),
    source: z.looseObject({ instance: z.looseObject({ extraContext: z.string() }).optional() }),
    /** What an earlier attempt has asked. */
    question: z.looseObject({ text: z.string(), answer: z.string().optional() }).optional(),
  }),
  /** Of the same schedule's looks. One without an answer was declined. */
  recovery: z
    .looseObject({
      answeredBefore: z
        .array(z.looseObject({ question: z.string(), answer: z.string().optional() }))
        .optional(),
      earlierActions: z.array(z.looseObject({ id: z.string(), title: z.string() })).optional(),
    })
    .nullish(),
  output: z.string(),
  followUps: z.array(z.looseObject({ text: z.string() })),
  previousReport: z.unknown().optional(),
});
export type Action = z.infer<typeof actionRecord>['task'] & {
  /** What people need not be asked again. */
  answered: { question: string; answer?: string | undefined }[];
  /** What was found before, as a look at the website is told of it. */
  earlier: { id: string; title: string }[];
};

interface Prompt {
  message: string;
  website?: { name: string; url: string };
  workspaceId?: string;
  admittedActions?: string[];
  action?: Action;
  problem?: string;
  comparison?: Comparison;
}

/** Whether people have said no to what was found. */
export interface Comparison {
  findings: { number: number; title: string }[];
  decided: { id: string; title: string }[];
}

/** The app sends its prompts as JSON that holds the conversation; anything else is the message itself. */
export function readPrompt(prompt: string): Prompt {
  const action = actionRecord.safeParse(parsedJson(prompt)).data;
  if (action) {
    const { task, recovery } = action;
    const { text: question = '', answer } = task.question ?? {};
    const answered = [
      ...(recovery?.answeredBefore ?? []),
      ...(answer ? [{ question, answer }] : []),
    ];
    return {
      message: orderOf(action),
      action: { ...task, answered, earlier: recovery?.earlierActions ?? [] },
    };
  }
  const parsed = record.safeParse(parsedJson(prompt)).data;
  if (!parsed) return { message: prompt };
  const { conversation = [], admittedActions, website, location, problem } = parsed;
  const { findings = [], declinedOrPutOff: decided } = parsed;
  const message = conversation.findLast(({ role }) => role === 'user')?.content ?? '';
  const { workspaceId } = location ?? {};
  return {
    message,
    admittedActions,
    workspaceId,
    website: website ?? undefined,
    problem,
    ...(decided && { comparison: { findings, decided } }),
  };
}

/** Every message before the last one, with all that the app says of it, and what still runs. */
export function historyIn(prompt: string) {
  const { conversation = [], commandsStillRunning = [] } =
    record.safeParse(parsedJson(prompt)).data ?? {};
  return [
    ...conversation
      .slice(0, -1)
      .map(({ role, content, outcome, ended, leftOut }) =>
        [role, outcome ?? ended, leftOut && 'shortened', content.slice(0, 200)]
          .filter(Boolean)
          .join(': '),
      ),
    ...commandsStillRunning.map(({ command }) => `still runs: ${command}`),
  ];
}

/** What the Action asks of this turn: the work and its verification are described in different places. */
function orderOf({ task, followUps, previousReport }: z.infer<typeof actionRecord>): string {
  const orders = {
    generate: task.source.instance?.extraContext ?? '',
    prepare: task.details,
    execute: task.details,
    qa: task.acceptance,
  };
  const order = [orders[task.phase], task.question?.answer ?? ''];
  return [...(previousReport ? [] : order), ...followUps.map(({ text }) => text)].join('\n');
}
