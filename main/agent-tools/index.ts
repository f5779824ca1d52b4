import { randomUUID } from 'node:crypto';
import { isObject } from '../../shared/parsed.ts';
import type { ToolActivityStep } from '../../shared/runs/index.ts';
import { chatProgressTools, trellaneGuide } from '../runtime-content/index.ts';
import { combineTools, type ToolGroup } from '../tools/index.ts';

/** The tools that the app itself offers to the agent of a reply. One instance serves one reply. */
export function trellaneTools(options: {
  signal: AbortSignal;
  showStep: (step: ToolActivityStep) => void;
}): ToolGroup {
  const { signal, showStep } = options;
  return combineTools(ownTools(options), chatProgressTools(showStep, signal));
}

function ownTools({ signal, showStep }: Parameters<typeof trellaneTools>[0]): ToolGroup {
  let asked = false;
  return {
    definitions: [ASK, HELP],
    async call(name, args) {
      signal.throwIfAborted();
      if (name !== ASK.name && name !== HELP.name) throw new Error('Unknown Trellane tool.');
      if (!isObject(args)) throw new Error('Expected tool arguments.');
      if (name === HELP.name) return help(args);
      if (asked) throw new Error('Ask one question per reply, then wait for the answer.');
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

const ASK = {
  name: 'trellane_ask',
  description:
    'Asks the person one short, plain question with two to four answer buttons. Use it only when you need their decision to go on, for a permission (answers Yes and No) or a choice, and never for something they have already asked for. The question appears under your reply and the click arrives as their next message, so end the reply without repeating the question.',
  inputSchema: {
    type: 'object',
    additionalProperties: false,
    required: ['question', 'answers'],
    properties: {
      question: { type: 'string', minLength: 1, maxLength: 300 },
      answers: {
        type: 'array',
        minItems: 2,
        maxItems: 4,
        items: { type: 'string', minLength: 1, maxLength: 60 },
      },
    },
  },
};

const HELP = {
  name: 'trellane_help',
  description:
    'Reads the packaged guide to this app. Start with "trellane.md", then ask for the exact module file names that it lists. Never guess interface labels from developer documentation or by inspecting the app.',
  inputSchema: {
    type: 'object',
    additionalProperties: false,
    required: ['path'],
    properties: { path: { type: 'string' } },
  },
};

function help(args: { path?: unknown }) {
  const { path } = args;
  const content = typeof path === 'string' ? trellaneGuide.get(path) : undefined;
  if (content === undefined) throw new Error('Choose an exact module from trellane.md.');
  return { path, content };
}

const oneLine = (value: unknown) =>
  typeof value === 'string' ? value.replace(/\s+/g, ' ').trim() : '';

export function askedQuestion(args: { question?: unknown; answers?: unknown }) {
  const text = oneLine(args.question);
  if (!text || text.length > 300)
    throw new Error('Ask one short question of at most 300 characters.');
  const answers = Array.isArray(args.answers) ? args.answers.map(oneLine) : [];
  const fit = answers.every((answer) => answer && answer.length <= 60);
  if (answers.length < 2 || answers.length > 4 || !fit)
    throw new Error('Give two to four answers of at most 60 characters each.');
  if (new Set(answers.map((answer) => answer.toLowerCase())).size < answers.length)
    throw new Error('Each answer must be different.');
  return { text, answers };
}
