import { z } from 'zod';
import { isObject, type JsonObject } from '../../../../shared/parsed.ts';
import type { ProviderQuestion } from '../../../../shared/runs/index.ts';
import type { ToolRequest } from './requests.ts';

/** A text that holds more than white space. */
export const filledText = z.string().refine((text) => text.trim() !== '');

const form = z.object({
  type: z.literal('object'),
  properties: z.record(
    filledText,
    z.object({
      type: z.enum(['string', 'boolean', 'number', 'integer']),
      description: z.string().optional(),
      title: z.string().optional(),
      enum: z.array(z.string()).optional(),
    }),
  ),
  required: z.array(z.string()).optional(),
});
const FORM_MODES: unknown[] = [undefined, null, 'form', 'openai/form', 'openaiForm'];

type Elicited = { action: 'accept'; content?: JsonObject } | { action: 'decline' };
const DECLINED: Elicited = { action: 'decline' };

/** What a tool server wants of the person: to open a page, or to fill in a form. */
export async function elicit({ ask, params: sent, options }: ToolRequest): Promise<Elicited> {
  const params = isObject(sent.request) ? { ...sent, ...sent.request } : sent;
  const message = filledText.safeParse(params.message).data;
  if (message === undefined) return DECLINED;
  if (params.mode === 'url') {
    const url = webAddress(params.url);
    if (!url) return DECLINED;
    return (await ask({ message, url }, options)).approved ? { action: 'accept' } : DECLINED;
  }
  if (!FORM_MODES.includes(params.mode)) return DECLINED;

  const schema = form.safeParse(params.requestedSchema ?? params.requested_schema).data;
  if (!schema) return DECLINED;
  const questions = Object.entries(schema.properties).map(([name, property]) => ({
    id: name,
    question: property.description ?? property.title ?? name,
    type: property.type,
    options: property.type === 'boolean' ? ['true', 'false'] : property.enum,
    required: schema.required?.includes(name) ?? false,
  }));
  const { approved, answers = {} } = await ask({ message, questions }, options);
  const content = approved ? formContent(questions, answers) : undefined;
  return content ? { action: 'accept', content } : DECLINED;
}

function webAddress(value: unknown): string | undefined {
  if (typeof value !== 'string' || !URL.canParse(value)) return undefined;
  const { href, protocol, username, password } = new URL(value);
  return ['https:', 'http:'].includes(protocol) && !username && !password ? href : undefined;
}

/** The answers as the form's types want them; nothing when one does not fit. */
function formContent(
  questions: ProviderQuestion[],
  answers: Record<string, string>,
): JsonObject | undefined {
  const content: [string, unknown][] = [];
  for (const { id, type, options, required } of questions) {
    const answer = Object.hasOwn(answers, id) ? answers[id] : '';
    if (!answer) {
      if (required) return undefined;
      continue;
    }
    if (options && !options.includes(answer)) return undefined;
    if (type === 'number' || type === 'integer') {
      const number = answer.trim() ? Number(answer) : Number.NaN;
      if (!Number.isFinite(number) || (type === 'integer' && !Number.isInteger(number)))
        return undefined;
      content.push([id, number]);
    } else content.push([id, type === 'boolean' ? answer === 'true' : answer]);
  }
  return Object.fromEntries(content);
}
