import { z } from 'zod';

/** A message to support that is being written. Its files are kept apart, so that typing doesn't move them. */
export const supportDraftRequest = z.strictObject({
  part: z.enum(['words', 'files']),
  /** Kept in place of what was; empty, it is forgotten. */
  text: z.string().optional(),
});
export type SupportDraftRequest = z.infer<typeof supportDraftRequest>;

export interface SupportDraft {
  text: string;
  /** This computer cannot keep it safely for longer. */
  endsWithApp: boolean;
}
