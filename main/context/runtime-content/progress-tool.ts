import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { progressInstructions } from './instructions.ts';

const TOOL = 'trellane_report_progress';
const MOST_NOTES = 128;

const progressNote = z.strictObject({
  kind: z.enum(['working', 'finding', 'blocked']),
  message: z
    .string()
    .trim()
    .min(1)
    .max(240)
    // biome-ignore lint/suspicious/noControlCharactersInRegex: these are the characters to refuse.
    .regex(/^[^\u0000-\u001f]*$/),
});
const NOTE_RULE =
  'A progress note has the kind working, finding or blocked, and a message of one line with 1 to 240 characters. Put it right and send it again.';
type ProgressNote = z.infer<typeof progressNote>;

/** One finished step of the run's activity, made from a note. */
export interface ProgressStep {
  id: string;
  name: 'Assistant update';
  state: 'complete';
  progress: ProgressNote;
}

/**
 * The tool with which the agent tells the person how longer work goes. One instance serves one chat run
 * and remembers the last note, so that a repeated one is not shown twice.
 */
export function chatProgressTools(
  report: ((step: ProgressStep) => void) | undefined,
  signal: AbortSignal,
) {
  let lastShown = '';
  let shown = 0;

  return {
    definitions: [
      {
        name: TOOL,
        description: progressInstructions,
        inputSchema: {
          type: 'object',
          additionalProperties: false,
          required: ['kind', 'message'],
          properties: {
            kind: { type: 'string', enum: progressNote.shape.kind.options },
            message: { type: 'string', minLength: 1, maxLength: 240 },
          },
        },
      },
    ],
    async call(name: string, args: unknown): Promise<{ shown: boolean } | { error: string }> {
      signal.throwIfAborted();
      if (name !== TOOL) throw new Error('Unknown progress tool.');
      const progress = progressNote.safeParse(args).data;
      if (!progress) return { error: NOTE_RULE };
      const note = JSON.stringify(progress);
      if (note === lastShown) return { shown: true };
      if (shown >= MOST_NOTES) return { error: 'Keep further updates in the final response.' };
      if (!report) return { shown: false };
      report({ id: randomUUID(), name: 'Assistant update', state: 'complete', progress });
      lastShown = note;
      shown += 1;
      return { shown: true };
    },
  };
}
