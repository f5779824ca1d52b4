import type { ActionQuestion, WorkerQuestion } from '../../../shared/cloud/index.ts';
import { type Asker, askedPermission, type ProviderRequest } from '../../../shared/runs/index.ts';
import { PATIENCE } from '../../ai/open-questions/index.ts';
import type { AgentTools, InteractionOptions } from '../../ai/providers/index.ts';
import type { Allowed } from './allowed.ts';
import type { Attempt } from './attempt.ts';
import type { PeoplesWords } from './words.ts';

interface Open {
  request: ProviderRequest;
  since: number;
  /** Shows it on this computer; null withdraws all that is shown there. */
  send: InteractionOptions['send'];
}

export type Questions = ReturnType<typeof createQuestions>;

interface QuestionsOptions {
  aiTools: Pick<AgentTools, 'answerProviderRequest'>;
  allowed: Allowed;
  words: Pick<PeoplesWords, 'unread' | 'haveRead'>;
  /** Shows what is asked to all who watch the Action. */
  show: (question: WorkerQuestion | undefined) => void;
}

/**
 * What an attempt's AI asks of people while it works. Whoever may write to it may answer what is about the work; a
 * permission or a secret is the matter of this computer's person, and what they have allowed is not asked again.
 */
export function createQuestions({ aiTools, allowed, words, show }: QuestionsOptions) {
  const open = new Set<Open>();
  let turn = new AbortController();
  /** What people read of it: rather what they all may answer, as their next words are its answer. */
  const shown = () => [...open].find(({ request }) => isForAll(request)) ?? [...open][0];
  const showAgain = () => {
    const asked = shown();
    show(asked && shownToAll(asked.request));
  };
  const giveUp = ({ request }: Open) => turn.abort(questionOf(request));

  return {
    async ask<Answer>(
      options: InteractionOptions,
      ask: (options: InteractionOptions) => Promise<Answer>,
    ): Promise<Answer> {
      let own: Open | undefined;
      try {
        return await ask({
          ...options,
          allowed,
          send(request) {
            if (request) {
              own = { request, since: Date.now(), send: options.send };
              open.add(own);
              showAgain();
            }
            options.send(request);
          },
        });
      } finally {
        if (own) {
          open.delete(own);
          showAgain();
        }
      }
    },
    /** Takes what people have answered to a question about the work. */
    async hear() {
      const asked = shown();
      if (!asked || !isForAll(asked.request)) return;
      const { id, questions = [] } = asked.request;
      const answer = (await words.unread()).filter(({ question }) => question === id);
      if (!answer.length || !open.has(asked)) return;
      // A form takes no free words. The next turn reads them beside the question.
      if (questions.some(({ type }) => type)) return giveUp(asked);
      const text = togetherIn(answer);
      const answers = Object.fromEntries(questions.map((one) => [one.id, text]));
      aiTools.answerProviderRequest({ id, approved: true, answers });
      open.delete(asked);
      asked.send(null);
      for (const other of open) other.send(other.request);
      await words.haveRead(answer);
    },
    /** Whether one has waited for too long, should other work wait for it. */
    isOverdue: () => [...open].some(({ since }) => Date.now() - since >= PATIENCE),
    /** Fires with the question when this turn is to end with it. */
    inTurn() {
      turn = new AbortController();
      return turn.signal;
    },
    giveUp() {
      const [first] = open;
      if (first) giveUp(first);
    },
  };
}

/** Shows this computer's person what an attempt's AI asks. */
export const showQuestion =
  ({ options: { interaction } }: Pick<Attempt, 'options'>, asker: Asker) =>
  (request: ProviderRequest | null) =>
    interaction?.(request && { ...request, asker });

/** Where several people have answered, the AI reads who says what. */
function togetherIn(words: Awaited<ReturnType<PeoplesWords['unread']>>): string {
  const isOfOne = new Set(words.map(({ author }) => author)).size === 1;
  return words.map(({ author, text }) => (isOfOne ? text : `${author}: ${text}`)).join('\n\n');
}

const isForAll = ({ questions }: ProviderRequest) =>
  questions !== undefined && !questions.some(({ secret }) => secret);

function shownToAll(request: ProviderRequest): WorkerQuestion {
  if (!isForAll(request)) return { answers: [] };
  const { id, message, questions = [] } = request;
  const [only, ...others] = questions;
  if (!only || others.length) return { id, text: questionOf(request).text, answers: [] };
  const text = [message, only.question].filter(Boolean).join('\n\n');
  return { id, text, answers: only.options ?? [] };
}

const offersOnce = ({ choices }: NonNullable<ProviderRequest['permission']>) =>
  choices.some(({ id }) => id === 'allow');

/** As people read and answer it when nothing works on the Action any more. */
function questionOf({ message, url, questions = [], permission }: ProviderRequest): ActionQuestion {
  if (permission) {
    const text = [message, ...permission.subject.map((part) => part.text)].join('\n\n');
    const once = offersOnce(permission) && { permission: askedPermission.parse(permission) };
    return { text, ...once };
  }
  const lines = questions.map(({ question, options }) =>
    options?.length ? `${question} (${options.join(', ')})` : question,
  );
  const isHidden = questions.some(({ secret }) => secret);
  return {
    text: [message, url, ...lines].filter(Boolean).join('\n\n'),
    ...(isHidden && { isHidden }),
  };
}
