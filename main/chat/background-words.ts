import { randomUUID } from 'node:crypto';
import { BACKGROUND_WORK_ENDED } from '../../shared/runs/index.ts';
import type { BackgroundWords } from '../ai/providers/index.ts';
import type { Run } from './run.ts';

/** What the AI says by itself, once work that a reply has left in the background ends, is a message of its own. */
export async function saveBackgroundWords(
  { options, input, reservation, reporter }: Run,
  { id, text, isCut }: BackgroundWords,
) {
  const { orgId, chatId, selection } = input;
  const { provider, model } = selection;
  const kept = options.keptReplies.begin(reservation.person, {
    orgId,
    chatId,
    replyId: id,
    provider,
    model,
  });
  const step = { id: randomUUID(), name: BACKGROUND_WORK_ENDED, state: 'complete' as const };
  kept.step(step);
  kept.text(text);
  await reservation.released;
  await kept.end(
    {
      id,
      role: 'assistant',
      content: text,
      provider,
      model,
      images: [],
      status: isCut ? 'canceled' : 'complete',
      toolActivity: [step],
    },
    {},
  );
  reporter.addMessage({ id, text, isCut, activity: [step] });
}
