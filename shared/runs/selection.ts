import { z } from 'zod';

export const providerId = z.enum(['claude-code', 'codex']);
export type ProviderId = z.infer<typeof providerId>;

const MODEL = 'Enter the AI model by its name alone, without blanks.';

/** The AI tool, model and effort that a person chose for a reply. */
export const selection = z.strictObject({
  provider: providerId,
  model: z
    .string()
    .max(128, MODEL)
    .regex(/^[A-Za-z0-9._-]+$/, MODEL),
  effort: z
    .string()
    .max(20)
    .regex(/^[\w-]*$/)
    .optional(),
});
export type AiSelection = z.infer<typeof selection>;

/** What starts a reply. Without `messageId` it answers the conversation's last message. */
export const runInput = z.strictObject({
  runId: z.uuid(),
  orgId: z.uuid(),
  chatId: z.uuid(),
  messageId: z.uuid().optional(),
  selection,
});
export type RunInput = z.infer<typeof runInput>;
