import type { ToolStep } from '../../../shared/cloud/index.ts';
import { isUnasked, RESPONSE_ENDING, WAITING_FOR_COMMAND } from '../../../shared/runs/index.ts';
import { ownedCopy, t } from '../../language/index.ts';

export type ActivityStatus = 'working' | 'completed' | 'stopped' | 'failed';

type Progress = NonNullable<ToolStep['progress']>;

/** The tools that work on a website, as people call what they do. */
const projectTools: Record<string, string> = {
  project_context: 'Read website connection',
  ssh_command: 'Run website command',
  wordpress_inspect: 'Inspect live WordPress',
  server_diagnostics: 'Read server load and memory',
  wordpress_create_user: 'Create WordPress user',
  context_read: 'Read project document',
  context_search: 'Search project context',
  context_save: 'Save project document',
  website_files: 'List repository files',
  website_file_read: 'Read repository file',
  website_file_search: 'Search repository files',
};

export function toolLabel(name: string): string {
  if (name === 'Bash' || name === 'commandExecution') return t('chat.ChatActivityCommand');
  const bare = name.replace(/^mcp__[^_]+__/, '').replace(/^trellane_/, '');
  return ownedCopy(
    projectTools[bare] ?? bare.replace(/([a-z])([A-Z])/g, '$1 $2').replaceAll('_', ' '),
  );
}

export function progressLabel(kind: Progress['kind']): string {
  switch (kind) {
    case 'working':
      return t('chat.ActivityWorking');
    case 'finding':
      return t('chat.ActivityFinding');
    case 'blocked':
      return t('chat.ActivityBlocked');
  }
}

/** What the AI itself reported, and the app on its work, in order. */
export const progressOf = (steps: readonly ToolStep[]): readonly Progress[] =>
  steps.flatMap(({ name, progress }) => {
    if (!progress) return [];
    const isWaiting = name === WAITING_FOR_COMMAND;
    const message = isWaiting ? t('chat.ActivityWaitingForCommand') : ownedCopy(progress.message);
    return { ...progress, message };
  });

/** The commands on a website's server that a written reply still waits for. */
export function awaitedCommand(steps: readonly ToolStep[]): string | undefined {
  const waiting = steps.findLast(({ name }) => name === WAITING_FOR_COMMAND);
  return waiting?.state === 'running' ? waiting.progress?.message : undefined;
}

/** How a reply ended, in the words of its last step. */
export const endingOf = (steps: readonly ToolStep[]) =>
  steps.findLast(({ name }) => name === RESPONSE_ENDING)?.progress?.message;

type Problem = { step: ToolStep; count: number };

/** The tools that failed; the same failure counts up. */
export function problemsOf(steps: readonly ToolStep[]): readonly Problem[] {
  const problems = new Map<string, Problem>();
  for (const step of steps) {
    if (step.progress || step.state !== 'failed') continue;
    const key = JSON.stringify([step.name, step.website ?? '', step.resultSummary ?? '']);
    const known = problems.get(key);
    problems.set(key, { step: known?.step ?? step, count: (known?.count ?? 0) + 1 });
  }
  return [...problems.values()];
}

/** The whole reply's activity in one line. */
export function activitySummary(status: ActivityStatus, steps: readonly ToolStep[]): string {
  switch (status) {
    case 'working': {
      const current = progressOf(steps).at(-1);
      return current
        ? `${progressLabel(current.kind)}: ${current.message}`
        : t('chat.ActivityResponseInProgress');
    }
    case 'stopped':
      return ownedCopy('Stopped');
    case 'failed':
      return t('chat.modelFailed');
    case 'completed': {
      const count = problemsOf(steps).length;
      const ended = t(isUnasked(steps) ? 'chat.ActivityBackgroundWork' : 'chat.ActivityFinished');
      return count ? `${ended} · ${t('chat.ActivityProblemCount', { count })}` : ended;
    }
  }
}

export function formatElapsed(milliseconds: number): string {
  const seconds = Math.floor(Math.max(0, milliseconds) / 1000);
  const hours = Math.floor(seconds / 3600);
  const minutes = Math.floor((seconds % 3600) / 60);
  const parts = [`${seconds % 60}${t('common.secondUnit')}`];
  if (hours || minutes) parts.unshift(`${minutes}${t('common.minuteUnit')}`);
  if (hours) parts.unshift(`${hours}${t('common.hourUnit')}`);
  return parts.join(' ');
}

/** A count of tokens in few signs: 1.2k, 3M. */
export function formatTokens(value: number): string {
  const count = Math.max(0, Math.floor(value));
  if (count < 1000) return String(count);
  // From here on one decimal in thousands would read "1000k".
  return count < 999_950 ? `${oneDecimal(count / 1000)}k` : `${oneDecimal(count / 1_000_000)}M`;
}

const oneDecimal = (value: number) => value.toFixed(1).replace(/\.0$/, '');

export type ReplyQuestion = { text: string; answers: readonly string[] };

/** The question that the reply asks with answer buttons: the last one that can be answered. */
export function replyQuestion(steps: readonly ToolStep[]): ReplyQuestion | undefined {
  const isText = (value: string) => value.trim() !== '';
  return steps.findLast(
    ({ question }) =>
      question &&
      isText(question.text) &&
      question.answers.length >= 2 &&
      question.answers.every(isText),
  )?.question;
}
