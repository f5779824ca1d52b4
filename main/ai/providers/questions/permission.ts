import type {
  AskedPermission,
  PermissionChoiceId,
  PermissionSubject,
} from '../../../../shared/runs/index.ts';
import type { Ask, InteractionOptions } from './requests.ts';

const LABELS: Readonly<Record<PermissionChoiceId, string>> = {
  allow: 'Allow',
  'allow-session': 'Allow for this conversation',
  'allow-remember': 'Allow and don’t ask again',
  'allow-auto': 'Allow and switch to auto mode',
  deny: 'Deny',
  stop: 'Deny and stop',
};
const LONGEST_DETAIL = 4_000;

export interface PermissionQuestion {
  message: string;
  topic: Omit<AskedPermission, 'subject'>;
  said?: unknown;
  subject: PermissionSubject[];
  detail?: string;
  choices: PermissionChoiceId[];
}

/** Asks the person for a permission that they have not given yet. A choice that was not offered counts as none. */
export async function permission(
  ask: Ask,
  { message, topic, said, subject, detail = '', choices }: PermissionQuestion,
  options: InteractionOptions,
): Promise<PermissionChoiceId | undefined> {
  const asked = { ...topic, subject };
  const { allowed } = options;
  if (allowed && choices.includes('allow') && (await allowed.holds(asked))) return 'allow';
  const offered = choices.map((id) => ({ id, label: LABELS[id] }));
  const words = typeof said === 'string' && said.trim() ? { said } : {};
  const answer = await ask(
    { message, permission: { ...asked, ...words, detail, choices: offered } },
    options,
  );
  const chosen = answer.approved
    ? choices.find((choice) => choice === answer.answers?.decision)
    : undefined;
  if (chosen === 'allow-session') options.retainPermissionScope?.();
  if (chosen?.startsWith('allow')) await allowed?.keep(asked);
  return chosen;
}

type Row = [name: string, value: unknown];
const isFilled = ([, value]: Row) => value !== undefined && value !== null && value !== '';

/** What a request is about, nothing of it cut, without the empty ones. */
export const subjectOf = (rows: Row[]): PermissionSubject[] =>
  rows.filter(isFilled).map(([name, value]) => ({ name, text: shown(value) }));

/** The technical details of a request, one labelled value after another, without the empty ones. */
export function details(rows: Row[]): string {
  const text = rows
    .filter(isFilled)
    .map(([label, value]) => `${label}: ${shown(value)}`)
    .join('\n');
  return text.length > LONGEST_DETAIL ? `${text.slice(0, LONGEST_DETAIL)}\n…` : text;
}

function shown(value: unknown): string {
  if (typeof value === 'string') return value;
  if (Array.isArray(value) && value.every((item) => typeof item === 'string'))
    return value.join(' ');
  return JSON.stringify(value, null, 2);
}
