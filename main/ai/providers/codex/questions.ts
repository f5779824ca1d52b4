import { z } from 'zod';
import { isObject, type JsonObject } from '../../../../shared/parsed.ts';
import type { PermissionChoiceId } from '../../../../shared/runs/index.ts';
import { shellWord } from '../../../../shared/shell-word.ts';
import {
  type Ask,
  elicit,
  filledText,
  type InteractionOptions,
  type PermissionQuestion,
  permission,
  subjectOf,
  type ToolRequest,
  type ToolRequests,
} from '../questions/index.ts';

/** What Codex asks while it works, also in its earlier protocol. */
export const codexRequests: ToolRequests = {
  'mcpServer/elicitation/request': elicit,
  'item/tool/requestUserInput': questions,
  'item/permissions/requestApproval': morePermissions,
  'item/commandExecution/requestApproval': (request) => approval('command', request),
  'item/fileChange/requestApproval': (request) => approval('files', request),
  execCommandApproval: (request) => earlierApproval('command', request),
  applyPatchApproval: (request) => earlierApproval('files', request),
  'currentTime/read': () => ({ currentTimeAt: Math.floor(Date.now() / 1_000) }),
};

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

function approval(kind: 'command' | 'files', { ask, params, options }: ToolRequest) {
  const listed = Array.isArray(params.availableDecisions) ? params.availableDecisions : [];
  const offered = listed.length ? listed : ['accept', 'acceptForSession', 'decline', 'cancel'];
  const available = offered.filter(fitting(params));
  const step = isObject(params.item) ? params.item : {};
  const changes = fileChanges.safeParse(step.changes).data;
  const isOwn = (one: FileChange) => !Object(one.kind).move_path && options.mayWrite?.(one.path);
  if (kind === 'files' && !params.grantRoot && changes?.every(isOwn)) return { decision: 'accept' };
  const question = {
    ...(kind === 'command' ? COMMAND : FILES),
    said: params.reason,
    subject: subjectOf([
      ['command', commandLine(params.command ?? step.command)],
      ['server', params.serverCommand],
      ...(changes ?? []).map(({ path, diff }) => ['file', `${path}\n${diff}`] as [string, string]),
      ['input', changes ? undefined : step.changes],
      ['folder', params.cwd],
      ['files-under', params.grantRoot],
      ['scope', JSON.stringify(available.find(isObject))],
    ]),
  };
  const fallback = available.includes('decline') ? 'decline' : 'cancel';
  return codexDecision(ask, question, available, fallback, options);
}

function earlierApproval(kind: 'command' | 'files', { ask, params, options }: ToolRequest) {
  const changes = isObject(params.fileChanges) ? Object.entries(params.fileChanges) : [];
  const question = {
    ...(kind === 'command' ? COMMAND : FILES),
    said: params.reason,
    subject: subjectOf([
      ['command', commandLine(params.command)],
      ['server', params.serverCommand],
      ...changes.map(
        ([path, change]) =>
          ['file', `${path}\n${JSON.stringify(change, null, 2)}`] as [string, string],
      ),
      ['folder', params.cwd],
      ['files-under', params.grantRoot],
    ]),
  };
  const decisions = ['approved', 'approved_for_session', 'denied', 'abort'];
  const available = decisions.filter(fitting(params));
  return codexDecision(ask, question, available, 'denied', options);
}

/** What the file of a server command holds now says nothing about the next time. */
const fitting =
  ({ serverCommand }: JsonObject) =>
  (decision: unknown) =>
    !serverCommand || !['allow-session', 'allow-remember'].includes(codexChoice(decision) ?? '');

const fileChange = z.object({ path: z.string(), diff: z.string(), kind: z.unknown().optional() });
type FileChange = z.infer<typeof fileChange>;
const fileChanges = z.array(fileChange).nonempty();

/** A command that comes as a list is shown as one would type it, so that no word hides in another. */
const commandLine = (command: unknown) =>
  Array.isArray(command) ? command.map((word) => shellWord(`${word}`)).join(' ') : command;

async function morePermissions({ ask, params, options }: ToolRequest) {
  const chosen = await permission(
    ask,
    {
      message: 'Codex asks for more permissions.',
      topic: { provider: 'Codex', kind: 'permissions' },
      said: params.reason,
      subject: subjectOf([['permissions', params.permissions]]),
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

async function questions({ ask, params, options }: ToolRequest) {
  const asked = questionList.safeParse(params.questions).data;
  if (!asked) return { answers: {} };
  const shown = asked.map(({ id, question, options: offered, isSecret }) => ({
    id,
    question,
    options: offered?.map(({ label }) => label),
    secret: isSecret,
    required: true,
  }));
  const { approved, answers = {} } = await ask({ message: '', questions: shown }, options);
  const given = approved ? Object.entries(answers) : [];
  return { answers: Object.fromEntries(given.map(([id, answer]) => [id, { answers: [answer] }])) };
}
