import { z } from 'zod';
import { hashOf } from '../../shared/hash.ts';
import { isObject } from '../../shared/parsed.ts';
import { OTHERS_WORDS, repeatingOthers } from '../../shared/runs/index.ts';
import { DECLINED, demandYes } from '../ai/agent-tools/index.ts';
import type { InteractionOptions } from '../ai/providers/index.ts';
import { MARK, markedWords, Pictured, partsOf, type ToolGroup } from '../ai/tool-group/index.ts';
import { SafeToolError } from '../base/errors/index.ts';
import type { CloudCall } from '../cloud/call/index.ts';
import { readOthersWords } from '../website-access/others-words/index.ts';
import type { PreparedReply } from './preparation.ts';
import type { Run } from './run.ts';
import { wordsOfOthers } from './told-conversation.ts';

// The service marks what people have written who may not steer this computer. An AI that would go on to do things here
// unasked gets it only once its own person has read it.

/** Whether the person allows it. What they have read once they are shown in no other conversation, and on no other day. */
export async function permitsReading(run: Run, words: readonly string[]): Promise<boolean> {
  const unread = await unreadOf(run, words);
  const detail = unread.join('\n\n');
  if (!detail) return true;
  if (!(await run.permits({ id: hashOf(detail), kind: 'words', name: '', detail }))) return false;
  await run.options.readWords
    .remember(run.reservation.person.userId, unread)
    .catch((error) => console.error('What was read could not be written down.', error));
  return true;
}

/** Of a tool's answers in this reply. Later replies are told what it says, too. */
const noteWords = ({ reporter, replyId }: Run, state: 'running' | 'complete') =>
  reporter.showStep({ id: `words of ${replyId}`, name: OTHERS_WORDS, state });

/** The same of all that the AI has been told and its person has yet to read. */
export async function permitsAll(run: Run, words: readonly string[]): Promise<boolean> {
  const isAllowed = await permitsReading(run, words);
  if (isAllowed) noteWords(run, 'complete');
  return isAllowed;
}

/**
 * Answers the earlier replies that may repeat others' words, for an AI that has them read later. Before any other one
 * begins, the person reads them.
 */
export async function readRepeated(run: Run, prepared: PreparedReply): Promise<string[]> {
  const { messages } = prepared.turn;
  const replies = repeatingOthers(messages.filter(({ by_other }) => !by_other));
  const words = replies.map(({ content }) => content);
  if (!words.length || goesByMarks(run, prepared)) return words;
  if (!(await permitsAll(run, words))) throw new SafeToolError(DECLINED.words);
  return [];
}

/**
 * Codex reads files unasked, Claude goes to the conversation's website, and what it says of an Action others read, too.
 * Elsewhere Claude goes by the marks, and has the words read before it does anything.
 */
const goesByMarks = ({ access, input }: Run, { admission }: PreparedReply) =>
  input.selection.provider !== 'codex' && !access && !admission.task;

const unreadOf = ({ options, reservation }: Run, words: readonly string[]) =>
  options.readWords.unread(reservation.person.userId, words);

async function demandReading(run: Run, words: readonly string[]) {
  if (!(await permitsReading(run, words))) throw new SafeToolError(DECLINED.words);
}

/** How the reply's AI asks its person, who sees for what; its tools ask the same way from then on. */
export function interactionOf(
  run: Run,
  about: { website?: string | undefined; title: string },
): InteractionOptions {
  const { options, input, reservation, reporter } = run;
  const { orgId, chatId, selection } = input;
  const asker = { orgId, ...about };
  const interaction: InteractionOptions = {
    signal: reservation.signal,
    send: (request) =>
      reporter.send({ type: 'provider-request', request: request && { ...request, asker } }),
  };
  run.permits = options.permissions({
    userId: reservation.person.userId,
    chatId,
    provider: selection.provider === 'codex' ? 'Codex' : 'Claude',
    interaction,
  });
  return interaction;
}

/** What the conversation's AI has left running follows whatever comes into its folder, so the person reads that before. */
export async function readBeforeFolder(
  run: Run,
  { site_id: siteId, title }: { site_id: string | null; title: string },
  api: CloudCall,
) {
  const { orgId, chatId } = run.input;
  if (!siteId || !run.options.aiTools.backgroundWork(orgId, chatId).length) return;
  interactionOf(run, { title });
  await readOthersWords(api, { orgId, siteId }, (...asked) => demandYes(run.permits, ...asked));
}

/** Comes before the AI reads anything. */
export async function readBeforeReply(
  run: Run,
  { admission: { task }, chat, turn, images, folder }: PreparedReply,
  api: CloudCall,
) {
  const { options, permits } = run;
  const { orgId, chatId } = run.input;
  if (chat.site_id)
    await readOthersWords(api, { orgId, siteId: chat.site_id, folder }, async (question, words) => {
      // What a reply before has left running works in that very folder.
      const left = options.aiTools.backgroundWork(orgId, chatId);
      for (const one of left) one.beginReadingOthers?.([words]);
      await demandYes(permits, question, words);
      for (const one of left) one.endReadingOthers?.([words]);
    });
  if (!task?.[MARK]) return;
  const { title, details, acceptance, risks } = task;
  const { isOrder, messages } = unread.parse(task.unread);
  const order = isOrder ? markedWords({ title, details, acceptance, risks, [MARK]: true }) : [];
  const said = turn.messages.filter(({ id }) => messages?.includes(id) ?? true);
  // The AI reads what a drawing is made of, of which nobody sees all.
  const drawn = images.images.flatMap(({ messageId, svgSource }) =>
    svgSource && said.some(({ id, by_other }) => by_other && id === messageId) ? svgSource : [],
  );
  await demandReading(run, [...order, ...wordsOfOthers(said), ...drawn].filter(Boolean));
}

/** Of an Action: whether its order is, and which messages are. An older service says only that something is. */
const unread = z
  .object({ isOrder: z.boolean(), messages: z.array(z.string()).optional() })
  .catch({ isOrder: true });

/** Has the person read first what is marked in the tools' answers, where the AI couldn't be made to ask from then on. */
export function readBetween(run: Run, prepared: PreparedReply, tools: ToolGroup): ToolGroup {
  return { definitions: tools.definitions, call };

  async function call(name: string, args: unknown) {
    const result = await tools.call(name, args);
    const { said, pictures } = partsOf(result);
    const words = markedWords(said);
    if (!words.length) return result;
    if (goesByMarks(run, prepared) && (await unreadOf(run, words)).length) {
      noteWords(run, 'running');
      return result;
    }
    if (!(await permitsReading(run, words))) return { error: DECLINED.words };
    return new Pictured(withoutMarks(said), pictures);
  }
}

function withoutMarks(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(withoutMarks);
  if (!isObject(value)) return value;
  const { [MARK]: _, ...rest } = value;
  return Object.fromEntries(Object.entries(rest).map(([name, part]) => [name, withoutMarks(part)]));
}
