/*
 * Builds the function through which an attempt asks for permission. It binds the permissions to
 * the Action, the person and the attempt's signal, and passes each request through demandYes.
 */
import type { AiSelection, Asker } from '../../../shared/runs/index.ts';
import { createPermissions, demandYes } from '../../ai/agent-tools/index.ts';
import type { AskPerson } from '../../website-access/neighbours/index.ts';
import type { Attempt } from './attempt.ts';
import { showQuestion } from './questions.ts';

/** Asks as a conversation does. What people have approved in the Action's words the service leaves out. */
export function askPerson(
  attempt: Attempt,
  { userId, provider, asker }: { userId: string; provider: AiSelection['provider']; asker: Asker },
  signal = attempt.signal,
): AskPerson {
  const { options, task, questions } = attempt;
  const permissions = createPermissions({
    // Without options.interaction no question is put, and the answer is that falsy value.
    permission: async (question, interaction) =>
      options.interaction &&
      questions.ask(interaction, (own) => options.aiTools.permission(question, own)),
  });
  // The Action's id serves as the chat's, and any provider but codex goes by the name Claude.
  const permits = permissions({
    userId,
    chatId: task.id,
    provider: provider === 'codex' ? 'Codex' : 'Claude',
    interaction: { signal, send: showQuestion(attempt, asker) },
  });
  return (...asked) => demandYes(permits, ...asked);
}
