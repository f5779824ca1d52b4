import { z } from 'zod';
import { isObject, type JsonObject } from '../../../shared/parsed.ts';
import type { PermissionChoiceId } from '../../../shared/runs/index.ts';
import { filledText } from './elicitation.ts';
import { details, type PermissionQuestion, permission } from './permission.ts';
import type { Ask, InteractionOptions } from './requests.ts';

const questionList = z
  .array(
    z.object({
      id: filledText,
      question: filledText,
      options: z.array(z.object({ label: filledText })).nullish(),
      isSecret: z.boolean().optional(),
    }),
  )
  .nonempty();

const CHOICES: Readonly<Record<string, PermissionChoiceId>> = {
  accept: 'allow',
  approved: 'allow',
  acceptForSession: 'allow-session',
  approved_for_session: 'allow-session',
  decline: 'deny',
  denied: 'deny',
  cancel: 'stop',
  abort: 'stop',
};

/** What a decision of Codex means to the person; one that is a record changes Codex's own rules. */
function codexChoice(decision: unknown): PermissionChoiceId | undefined {
  if (typeof decision === 'object' && decision !== null) return 'allow-remember';
  return typeof decision === 'string' && Object.hasOwn(CHOICES, decision)
    ? CHOICES[decision]
    : undefined;
}

/** Lets the person choose among Codex's decisions, and gives Codex its own decision back. */
async function codexDecision(
  ask: Ask,
  question: Omit<PermissionQuestion, 'choices'>,
  available: unknown[],
  fallback: unknown,
  options: InteractionOptions,
): Promise<{ decision: unknown }> {
  const decisions = new Map<PermissionChoiceId, unknown>();
  for (const decision of available) {
    const choice = codexChoice(decision);
    if (choice && !decisions.has(choice)) decisions.set(choice, decision);
  }
  const chosen = await permission(ask, { ...question, choices: [...decisions.keys()] }, options);
  return { decision: chosen ? decisions.get(chosen) : fallback };
}

const COMMAND = {
  message: 'Codex wants to run a command.',
  topic: { provider: 'Codex', kind: 'command' },
} as const;
const FILES = {
  message: 'Codex wants to change files.',
  topic: { provider: 'Codex', kind: 'files' },
} as const;

export function codexApproval(
  ask: Ask,
  kind: 'command' | 'files',
  params: JsonObject,
  options: InteractionOptions,
) {
  const listed = Array.isArray(params.availableDecisions) ? params.availableDecisions : [];
  const available = listed.length ? listed : ['accept', 'acceptForSession', 'decline', 'cancel'];
  const detail = details([
    ['Command', params.command],
    ['Folder', params.cwd],
    ['Reason', params.reason],
    ['Files under', params.grantRoot],
  ]);
  const question = { ...(kind === 'command' ? COMMAND : FILES), detail };
  const fallback = available.includes('decline') ? 'decline' : 'cancel';
  return codexDecision(ask, question, available, fallback, options);
}

/** The approval requests of Codex's earlier protocol. */
export function codexEarlierApproval(
  ask: Ask,
  kind: 'command' | 'files',
  params: JsonObject,
  options: InteractionOptions,
) {
  const detail = details([
    ['Command', params.command],
    ['Folder', params.cwd],
    ['Reason', params.reason],
    ['Files', isObject(params.fileChanges) ? Object.keys(params.fileChanges) : undefined],
    ['Files under', params.grantRoot],
  ]);
  const question = { ...(kind === 'command' ? COMMAND : FILES), detail };
  const available = ['approved', 'approved_for_session', 'denied', 'abort'];
  return codexDecision(ask, question, available, 'denied', options);
}

export async function codexPermissions(ask: Ask, params: JsonObject, options: InteractionOptions) {
  const chosen = await permission(
    ask,
    {
      message: 'Codex asks for more permissions.',
      topic: { provider: 'Codex', kind: 'permissions' },
      detail: details([
        ['Reason', params.reason],
        ['Permissions', params.permissions],
      ]),
      choices: ['allow', 'allow-session', 'deny'],
    },
    options,
  );
  const granted = chosen === 'allow' || chosen === 'allow-session';
  return {
    permissions: granted ? (params.permissions ?? {}) : {},
    scope: chosen === 'allow-session' ? 'session' : 'turn',
  };
}

export async function codexQuestions(ask: Ask, params: JsonObject, options: InteractionOptions) {
  const asked = questionList.safeParse(params.questions).data;
  if (!asked) return { answers: {} };
  const questions = asked.map(({ id, question, options: offered, isSecret }) => ({
    id,
    question,
    options: offered?.map(({ label }) => label),
    secret: isSecret,
    required: true,
  }));
  const { approved, answers = {} } = await ask({ message: '', questions }, options);
  const given = approved ? Object.entries(answers) : [];
  return { answers: Object.fromEntries(given.map(([id, answer]) => [id, { answers: [answer] }])) };
}
