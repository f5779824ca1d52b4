import type { ActionQuestion } from '../../../shared/cloud/index.ts';
import {
  type AskedPermission,
  type Asker,
  askedPermission,
  type ProviderRequest,
} from '../../../shared/runs/index.ts';
import { PATIENCE } from '../../ai/open-questions/index.ts';
import type { AgentTools, InteractionOptions } from '../../ai/providers/index.ts';
import type { Attempt } from './attempt.ts';

interface Open {
  request: ProviderRequest;
  since: number;
}

export type Questions = ReturnType<typeof createQuestions>;

/**
 * What an attempt's AI asks of people while it works. What they have allowed since an earlier attempt had asked for it
 * passes once.
 */
export function createQuestions(
  aiTools: Pick<AgentTools, 'answerProviderRequest'>,
  earlier: ActionQuestion | undefined,
) {
  let allowed = earlier?.isAllowed ? earlier.permission : undefined;
  const open = new Set<Open>();
  let turn = new AbortController();

  function passes({ permission }: ProviderRequest): boolean {
    if (!allowed || !permission || !offersOnce(permission)) return false;
    const isSame = wordsOf(permission) === wordsOf(allowed);
    if (isSame) allowed = undefined;
    return isSame;
  }

  return {
    async ask<Answer>(
      options: InteractionOptions,
      ask: (options: InteractionOptions) => Promise<Answer>,
    ): Promise<Answer> {
      let own: Open | undefined;
      try {
        return await ask({
          ...options,
          send(request) {
            if (request && passes(request)) {
              const { id } = request;
              aiTools.answerProviderRequest({ id, approved: true, answers: { decision: 'allow' } });
              return;
            }
            if (request) {
              own = { request, since: Date.now() };
              open.add(own);
            }
            options.send(request);
          },
        });
      } finally {
        if (own) open.delete(own);
      }
    },
    /** What was allowed has not passed yet. */
    holdsPermission: () => allowed !== undefined,
    /** Whether one has waited for too long, should other work wait for it. */
    isOverdue: () => [...open].some(({ since }) => Date.now() - since >= PATIENCE),
    /** Fires with the question when this turn is to end with it. */
    inTurn() {
      turn = new AbortController();
      return turn.signal;
    },
    giveUp() {
      const [first] = open;
      if (first) turn.abort(questionOf(first.request));
    },
  };
}

/** Shows people what an attempt's AI asks, and notes that it waits for them. */
export const showQuestion =
  ({ options: { interaction }, view }: Pick<Attempt, 'options' | 'view'>, asker: Asker) =>
  (request: ProviderRequest | null) => {
    if (request) view.note({ text: 'Waiting for your answer in Trellane.' });
    interaction?.(request && { ...request, asker });
  };

const offersOnce = ({ choices }: NonNullable<ProviderRequest['permission']>) =>
  choices.some(({ id }) => id === 'allow');

/** Word for word, without what the AI says about it. */
const wordsOf = (permission: AskedPermission) => JSON.stringify(askedPermission.parse(permission));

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
