import { z } from 'zod';
import { parsedJson } from '../../shared/parsed.ts';

const record = z.looseObject({
  conversation: z.array(z.looseObject({ role: z.string(), content: z.string() })).optional(),
  /** Asked of a connector, which answers with one of them. */
  admittedActions: z.array(z.string()).nonempty().optional(),
  website: z.looseObject({ name: z.string(), url: z.string() }).nullish(),
});

interface Prompt {
  message: string;
  website?: { name: string; url: string };
  admittedActions?: string[];
}

/** The app sends its prompts as JSON that holds the conversation; anything else is the message itself. */
export function readPrompt(prompt: string): Prompt {
  const parsed = record.safeParse(parsedJson(prompt)).data;
  if (!parsed) return { message: prompt };
  const { conversation = [], admittedActions, website } = parsed;
  const message = conversation.findLast(({ role }) => role === 'user')?.content ?? '';
  return { message, admittedActions, website: website ?? undefined };
}
