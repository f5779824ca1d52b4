import { randomUUID } from 'node:crypto';
import {
  chatRequests,
  filled,
  LONGEST_CONTENT,
  type NewMessage,
} from '../../shared/cloud/index.ts';
import { cloudErrorMessage } from '../../shared/errors/index.ts';
import { RESPONSE_ENDING, SAVE_DOCUMENTS, type WrittenDocuments } from '../../shared/runs/index.ts';
import type { ProviderEvent, ProviderRunOptions } from '../ai/providers/index.ts';
import { laterThan } from '../base/time-limit/index.ts';
import { saveInSight } from '../context/save/index.ts';
import { leftFilesMessages, nameLeftFiles } from '../repositories/context/index.ts';
import { whileToolIsHeld } from '../website-access/commands/index.ts';
import type { Continuation } from './continuation.ts';
import type { KeptReply, ReplyPlace } from './kept-replies.ts';
import { INTERRUPTED, replyContent } from './reply-file.ts';
import { closeWebsiteAccess, type Run } from './run.ts';
import { settleReply } from './settle.ts';
import { endReply, holdReplyOpen } from './website-commands.ts';

const LIMIT_AFTER_STOP = 5000;

type TurnEnd = Extract<ProviderEvent, { type: 'done' }>;

interface EndingOptions {
  run: Run;
  providerOptions: ProviderRunOptions;
  continuation: Continuation;
  /** Brings the agent's edits of its working folder to the cloud, and answers whether they are there. */
  upload: (signal: AbortSignal) => Promise<boolean>;
  /** In which it works: the conversation's own first, then those of the websites on which it works besides. */
  folders: () => readonly { folder: string }[];
  /** What it has written for later conversations. */
  written: () => Promise<WrittenDocuments[]>;
  /** Notes how it leaves what its AI tool has been told of the website. */
  remember: () => Promise<void>;
  kept: KeptReply;
  /** Whether the app itself began this work, and wants to know how it ends. */
  isProcess: boolean;
}

/** Tells the cloud how a reply ended that did not end by itself. */
export function settleTurn({ input, reservation, reporter }: Run, stopped: boolean) {
  const { person, live, signal } = reservation;
  return settleReply(
    person.lastingApi,
    { ...input, answers: live.messageId },
    stopped && reporter.lastError() === undefined,
    lastLimit(signal),
  );
}

/** Somebody waits for a stopped reply to end: its last requests are short, also those that the Stop finds running. */
export const lastLimit = (stop: AbortSignal) => ({ signal: laterThan(stop, LIMIT_AFTER_STOP) });

/** What follows each turn of the AI tool: more work, or the end of the reply. */
export function createEnding({
  run,
  providerOptions,
  continuation,
  upload,
  folders,
  written,
  remember,
  kept,
  isProcess,
}: EndingOptions) {
  const { options, input, reservation, reporter, replyId } = run;
  const { signal, live } = reservation;
  const { aiTools } = options;
  const conversation = { org: input.orgId, chat: input.chatId };
  const failed = () => reporter.lastError() !== undefined;
  /** Nothing where the AI ended its turn itself. */
  const whyEnded = (stopped: boolean) =>
    reporter.lastError() ?? (stopped ? INTERRUPTED : undefined);
  let turns = 0;
  const begun = Date.now();

  return async function endTurn(end: TurnEnd) {
    turns++;
    const text = reporter.whole(end.text);
    const ended = await conclude(end, text).catch(async (error) => {
      console.error('A reply did not end as it should.', error);
      reporter.send({ type: 'error', message: '' });
      const place = await saveReply(text, false).catch(() => ({ kind: 'unsaved' }) as const);
      return { text, stopped: false, place };
    });
    if (!ended) return;
    try {
      closeWebsiteAccess(run);
    } finally {
      // The next message must find the conversation free, whatever has gone wrong.
      reservation.release();
    }
    reporter.send({
      type: 'done',
      text: ended.text,
      canceled: ended.stopped,
      ...(ended.place.kind === 'saved' && { savedMessageId: replyId }),
      ...(ended.place.kind === 'kept' && { keptMessageId: replyId }),
      images:
        ended.place.kind === 'saved'
          ? reporter.images.map(({ id, name }) => ({
              name,
              path: filled(chatRequests.image, { ...conversation, message: replyId, image: id })
                .path,
            }))
          : [],
    });
  };

  /** Brings the reply to its end and into the cloud. Answers nothing when the AI goes on. */
  async function conclude(end: TurnEnd, text: string) {
    const over = () => end.canceled || failed() || signal.aborted;
    const waited = over() ? [] : await untilCommandsEnd();
    if (!over() && (await goOn(text))) return undefined;

    const stopped = end.canceled || signal.aborted;
    for (const documents of await written().catch(() => []))
      reporter.showStep({
        id: randomUUID(),
        name: SAVE_DOCUMENTS,
        state: 'complete',
        written: documents,
      });
    reporter.showStep({
      id: randomUUID(),
      name: RESPONSE_ENDING,
      state: failed() ? 'failed' : 'complete',
      progress: {
        kind: failed() ? 'blocked' : 'finding',
        message: whyEnded(stopped) ?? ENDED,
      },
    });
    const closed = endReply({
      text,
      activity: live.activity,
      commands: reporter.commands,
      over: over(),
      waited,
    });
    for (const step of closed.changed) reporter.showStep(step);
    const settled =
      over() &&
      settleTurn(run, stopped).catch(() =>
        reporter.send({ type: 'warning', message: PROGRESS_NOT_SYNCED }),
      );
    // Before others' edits are joined with its own.
    await remember();
    const [place] = await Promise.all([saveReply(closed.text, stopped), settled]);
    await uploadContext(stopped);
    const isLeftAtWork =
      place.kind === 'kept' && aiTools.backgroundWork(input.orgId, input.chatId).length > 0;
    if (place.kind !== 'saved' && !isLeftAtWork && providerOptions.session)
      aiTools.forgetProviderSession(providerOptions.session.key);
    if (place.kind === 'unsaved')
      reporter.send({
        type: 'warning',
        message: [place.reason, NOT_SAVED].filter(Boolean).join(' '),
      });
    else if (closed.text.length > LONGEST_CONTENT)
      reporter.send({ type: 'warning', message: TOO_LONG });
    // What isn't recorded now is read from the saved conversation by whoever goes on with the work.
    if (isProcess)
      await options.setups
        .settle(
          reservation.person,
          input,
          failed() ? 'failed' : stopped ? 'canceled' : 'complete',
          lastLimit(signal),
        )
        .catch(() => {});
    return { text: closed.text, stopped, place };
  }

  function untilCommandsEnd(): Promise<string[]> {
    return whileToolIsHeld(aiTools, providerOptions.session, () =>
      holdReplyOpen({
        commands: reporter.commands,
        signal,
        show: reporter.showStep,
      }),
    );
  }

  /** Starts a further turn while saved work is still in progress. Answers whether the reply goes on. */
  async function goOn(text: string): Promise<boolean> {
    const next = await continuation.next();
    if (!next || signal.aborted) return false;
    if ('note' in next) {
      reporter.showStep({
        id: randomUUID(),
        name: 'Unfinished work',
        state: 'complete',
        progress: { kind: 'blocked', message: next.note },
      });
      return false;
    }
    const { session } = providerOptions;
    if (!session) return false;
    reporter.continueAfter(text);
    reporter.showStep({
      id: randomUUID(),
      name: 'Continue remaining work',
      state: 'complete',
      progress: {
        kind: 'working',
        message:
          'The AI ended its turn with saved work still in progress. Continuing the remaining Actions.',
      },
    });
    const ended = turns;
    try {
      await aiTools.startTurn({
        ...providerOptions,
        prompt: JSON.stringify({
          original: JSON.parse(providerOptions.prompt),
          previousReply: text,
          continuation: JSON.parse(next.prompt),
        }),
        session: { ...session, previousMessageId: replyId, promptWhenContinued: next.prompt },
        continuedImages: [],
      });
      return true;
    } catch (error) {
      if (turns > ended) return true;
      reporter.continueAfter('');
      if (signal.aborted) return false;
      reporter.send({ type: 'error', message: cloudErrorMessage(error, CANNOT_CONTINUE) });
      return false;
    }
  }

  async function saveReply(text: string, stopped: boolean): Promise<ReplyPlace> {
    const { provider, model } = input.selection;
    const message: NewMessage = {
      id: replyId,
      role: 'assistant',
      content: replyContent(text, reporter.images, whyEnded(stopped)),
      provider,
      model,
      images: reporter.images,
      status: failed() ? 'failed' : stopped ? 'canceled' : 'complete',
      toolActivity: live.activity,
      ...(live.messageId && { answers: live.messageId }),
    };
    run.report.stop();
    return kept.end(message, lastLimit(signal));
  }

  /** The reply does not wait long for the agent's edits; their upload goes on behind it. */
  async function uploadContext(stopped: boolean) {
    const work = folders().map(({ folder }) => ({ folder, begun }));
    const [own] = work;
    const left = stopped || !own ? [] : await nameLeftFiles(own.folder).catch(() => []);
    for (const message of leftFilesMessages(left)) reporter.send({ type: 'warning', message });
    await saveInSight({
      work,
      // What a stopped reply has written follows by itself.
      save: async () => !stopped && options.uploads.keep(upload),
      tell: reporter.tellOfEdits,
    });
  }
}

const ENDED =
  'The AI provider ended its turn. This is not verification that all requested work is complete.';
const PROGRESS_NOT_SYNCED =
  'Task progress is preserved, but its status could not sync. Continue in this conversation when the connection is ready.';
const NOT_SAVED =
  'The response is visible here but could not be saved to the cloud. Keep this window open and copy it before leaving.';
const TOO_LONG =
  'The end of this response is too long to be saved. Keep this window open and copy it before leaving.';
const CANNOT_CONTINUE =
  'The AI could not continue. Your conversation is saved; continue here when the connection is ready.';
