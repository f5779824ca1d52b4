import { randomUUID } from 'node:crypto';
import type { z } from 'zod';
import {
  type attemptRequests,
  WAITING_FOR_ANSWER,
  type WorkerQuestion,
} from '../../../shared/cloud/index.ts';

type TaskActivityUpdate = Omit<z.input<typeof attemptRequests.tell.body>, 'attempt'>;
export type TaskStep = TaskActivityUpdate['tools'][number];

const LONGEST_TEXT = 100_000;
const MOST_STEPS = 200;
const TELL_EVERY = 1500;

/** What people see of an attempt while it runs. The cloud gets it in order, one update at a time. */
export function createLiveView(options: {
  tell: (update: TaskActivityUpdate) => Promise<unknown>;
  /** Nobody can watch any more, so the attempt must not go on. */
  failed: (error: unknown) => void;
}) {
  let steps = new Map<string, TaskStep>();
  let id = randomUUID();
  let text = '';
  let state: TaskActivityUpdate['state'] = 'running';
  let sequence = 0;
  let question: WorkerQuestion | undefined;
  /** Before it asked. */
  let said = '';
  let changed = false;
  let over = false;
  /** Updates that the cloud has not answered yet. */
  let waiting = 0;
  let told: Promise<unknown> = Promise.resolve();
  const update = (): TaskActivityUpdate => ({
    id,
    sequence: sequence++,
    text: text.slice(0, LONGEST_TEXT),
    state,
    tools: [...steps.values()].slice(-MOST_STEPS),
    ...(question && { question }),
  });

  /** Answers when the cloud has this update and all before it. */
  function flush() {
    if (over) return told;
    changed = false;
    const current = update();
    waiting++;
    told = told
      .then(() => (over ? undefined : options.tell(current)))
      .catch(options.failed)
      .finally(() => waiting--);
    return told;
  }

  return {
    id: () => id,
    flush,
    show(shown: string) {
      text = shown;
      return flush();
    },
    step(step: TaskStep) {
      steps.set(step.id, step);
      return flush();
    },
    /** What the AI asks of people at this moment; nothing once it goes on. */
    ask(asked: WorkerQuestion | undefined) {
      if (!question) said = text;
      question = asked;
      if (asked) text = WAITING_FOR_ANSWER;
      else if (text === WAITING_FOR_ANSWER) text = said;
      return flush();
    },
    /** Told within a second or two, however often it changes. */
    note(change: { text: string } | { step: TaskStep }) {
      if ('text' in change) text = change.text;
      else {
        // At its end an AI tool no longer tells the name of a step.
        const { id, name } = change.step;
        steps.set(id, { ...change.step, name: steps.get(id)?.name ?? name });
      }
      changed = true;
    },
    begin() {
      const timer = setInterval(() => changed && !waiting && void flush(), TELL_EVERY);
      return () => clearInterval(timer);
    },
    /** People's words were answered, and the next ones get a message of their own. */
    nextMessage(shown: string) {
      id = randomUUID();
      steps = new Map();
      state = 'running';
      return this.show(shown);
    },
    complete(shown: string) {
      state = 'complete';
      return this.show(shown);
    },
    /** Below what is shown. */
    add(shown: string) {
      return this.show(`${text}\n\n${shown}`);
    },
    /** The last update, which the caller tells: what was still on its way doesn't matter any more. */
    end(reason: string, outcome: 'complete' | 'failed'): TaskActivityUpdate {
      over = true;
      for (const step of steps.values())
        if (step.state === 'running') steps.set(step.id, { ...step, state: outcome });
      state = outcome;
      text = `${text.slice(0, LONGEST_TEXT - reason.length - 2)}\n\n${reason}`;
      return update();
    },
  };
}
export type LiveView = ReturnType<typeof createLiveView>;
