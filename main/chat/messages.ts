import { z } from 'zod';
import type { SavedMessage } from '../../shared/cloud/index.ts';
import { isUnasked } from '../../shared/runs/index.ts';

const MOST_MEMORY_CHARACTERS = 16_000;

/** The messages up to the one that is answered, which is always the person's. */
export function savedChatTurn(messages: readonly SavedMessage[], messageId?: string) {
  const index = messageId ? messages.findIndex(({ id }) => id === messageId) : messages.length - 1;
  const answered = messages[index];
  if (answered?.role !== 'user' || answered.by_other)
    throw new Error('The sent message could not be loaded. Send it again to continue.');
  return { messages: messages.slice(0, index + 1), answered, previous: messages[index - 1] };
}

/**
 * After which message the AI tool's session may go on, that has written the last reply here. The empty text where other
 * words stand between that reply and its question, such as those of another computer: the session has not read them.
 */
export function lastRead(
  { messages, previous }: Pick<ReturnType<typeof savedChatTurn>, 'messages' | 'previous'>,
  /** The question that each reply of this computer answers. */
  questions: ReadonlyMap<string, string>,
): string {
  // Where another computer is at work, the AI is told anew how far that has come.
  if (messages.slice(0, -1).some(isAnsweredElsewhere)) return '';
  const talk = messages.slice(0, -1).filter(({ tool_activity }) => !isUnasked(tool_activity ?? []));
  const question = questions.get(talk.at(-1)?.id ?? '');
  return question && question !== talk.at(-2)?.id ? '' : (previous?.id ?? '');
}

/** A computer that writes a reply speaks up three times as often. */
const SILENT_TOO_LONG = 60;

/** Whether another computer answers this message now. This one answers only one at a time. */
export const isAnsweredElsewhere = ({ reply }: SavedMessage) =>
  reply?.state === 'running' && (reply.silentFor ?? 0) <= SILENT_TOO_LONG;

const toolMemory = z.strictObject({
  id: z.uuid(),
  name: z.string().regex(/^[a-z_]{1,80}$/),
  state: z.enum(['running', 'complete', 'failed']),
  website: z.string().max(200).optional(),
  observedAt: z.iso.datetime({ offset: true }).optional(),
  requestSummary: z.string().max(500).optional(),
  resultSummary: z.string().max(3000).optional(),
});

/** What tools found out in earlier replies, oldest first; the newest findings that fit are kept. */
export function replayToolMemory(messages: readonly SavedMessage[]) {
  const history: z.infer<typeof toolMemory>[] = [];
  let left = MOST_MEMORY_CHARACTERS;
  for (const { role, tool_activity } of [...messages].reverse()) {
    if (role !== 'assistant') continue;
    for (const step of [...(tool_activity ?? [])].reverse()) {
      const { data } = toolMemory.safeParse(step);
      if (!data?.resultSummary) continue;
      const size = JSON.stringify(data).length;
      if (size > left) continue;
      left -= size;
      history.unshift(data);
    }
  }
  return history;
}

const question = z.strictObject({
  text: z.string().min(1).max(300),
  answers: z.array(z.string().min(1).max(60)).min(2).max(4),
});

/** The last question that a reply asked with answer buttons. */
export const savedQuestion = (activity: unknown) =>
  (Array.isArray(activity) ? activity : [])
    .map((step) => question.safeParse(step?.question).data)
    .findLast((asked) => asked !== undefined);
