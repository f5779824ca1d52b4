import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import type { JsonObject } from '../../../shared/parsed.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import type { AgentToolOptions } from './options.ts';
import { defined, type Tool } from './tool.ts';

const definition = defined(
  'trellane_ask',
  'Asks the person one short, plain question with two to four answer buttons. Use it only when you need their decision to go on, for a permission (answers Yes and No) or a choice, and never for something they have already asked for. The question appears under your reply and the click arrives as their next message, so end the reply without repeating the question.',
  z.strictObject({
    question: z.string().min(1).max(300),
    answers: z.array(z.string().min(1).max(60)).min(2).max(4),
  }),
);

/** Asks the person something, once in a reply. */
export function questionTool({ showStep }: Pick<AgentToolOptions, 'showStep'>): Tool {
  let asked = false;
  return {
    definition,
    run(args) {
      if (asked) throw new SafeToolError('Ask one question per reply, then wait for the answer.');
      const question = askedQuestion(args);
      asked = true;
      showStep({ id: randomUUID(), name: 'Ask a question', state: 'complete', question });
      return {
        shown: true,
        next: 'The person sees your question with one button per answer. End your reply now without repeating the question; their answer arrives as their next message.',
      };
    },
  };
}

const oneLine = (value: unknown) =>
  typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '';

function askedQuestion(args: JsonObject) {
  const text = oneLine(args.question);
  if (!text || text.length > 300)
    throw new SafeToolError('Ask one short question of at most 300 characters.');
  const answers = Array.isArray(args.answers) ? args.answers.map(oneLine) : [];
  const fit = answers.every((answer) => answer && answer.length <= 60);
  if (answers.length < 2 || answers.length > 4 || !fit)
    throw new SafeToolError('Give two to four answers of at most 60 characters each.');
  if (new Set(answers.map((answer) => answer.toLowerCase())).size < answers.length)
    throw new SafeToolError('Each answer must be different.');
  return { text, answers };
}
