import type { ConnectorRun } from './connector.ts';
import type { progressOf } from './progress.ts';

const ANSWERS = { connect: 'Connect this account', keep: 'Stop here' } as const;

export const NOT_MEANT =
  'Nothing was changed. Sign in to the account that you mean in Chrome, and start again.';

/** Chrome may still be signed in to another account than the person means: they say whether it is this one. */
export async function isMeant(
  { select }: Pick<ConnectorRun, 'select'>,
  tell: ReturnType<typeof progressOf>,
  signal: AbortSignal,
  message: string,
): Promise<boolean> {
  const choices = Object.keys(ANSWERS);
  const answer = select(choices, signal);
  tell({ status: 'waiting', message, choices, choiceLabels: ANSWERS });
  const isThis = (await answer) === 'connect';
  tell({ status: 'running', choices: undefined, choiceLabels: undefined });
  return isThis;
}
