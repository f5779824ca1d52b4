import type { AiSelection, Asker } from '../../../shared/runs/index.ts';
import { isSameAddress } from '../../../shared/website-address.ts';
import { demandYes } from '../../ai/agent-tools/index.ts';
import { createPermissions } from '../../chat/index.ts';
import type { AskAboutNeighbour } from '../../website-access/neighbours/index.ts';
import type { Attempt } from './attempt.ts';
import { showQuestion } from './questions.ts';

/** Asks as in a conversation, but not about a website that the Action itself names: people have approved its words. */
export function askAboutNeighbour(
  attempt: Attempt,
  { userId, provider, asker }: { userId: string; provider: AiSelection['provider']; asker: Asker },
): AskAboutNeighbour {
  const { options, task, questions, signal } = attempt;
  const permissions = createPermissions({
    permission: async (question, interaction) =>
      options.interaction &&
      questions.ask(interaction, (own) => options.aiTools.permission(question, own)),
  });
  const permits = permissions({
    userId,
    chatId: task.id,
    provider: provider === 'codex' ? 'Codex' : 'Claude',
    interaction: { signal, send: showQuestion(attempt, asker) },
  });
  const approved = [task.title, task.details, task.acceptance, task.risks].join('\n');
  return async (question, script) => {
    if (!names(approved, question.name)) await demandYes(permits, question, script);
  };
}

const names = (text: string, address: string) =>
  text
    .split(/[\s,;()<>"'“”«»]+/)
    .some((word) => isSameAddress(word.replace(/[.:!?]+$/, ''), address));
