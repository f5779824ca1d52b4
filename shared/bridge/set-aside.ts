import { z } from 'zod';

/** What was written on this computer, and the cloud does not have: the person decides what becomes of it. */
export interface SetAsideText {
  id: string;
  /** The address of the repository to which it belongs. */
  repository: string;
  /** The conversation whose agent wrote it; absent where the person did. */
  chatId?: string;
  /** Empty where the service takes nothing at all from this person. */
  paths: string[];
  /** Why the service does not take it, in its words; absent where others had changed the same lines. */
  refusal?: string;
  /** The cloud has it after all, though not as it was meant. */
  isSaved?: boolean;
  /** It came into the conversation's folder between its replies, from somebody else. */
  byOthers?: boolean;
}

const id = z.uuid();

export const setAsideRequest = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('list') }),
  z.strictObject({ action: z.literal('dismiss'), id }),
  /** In the system's file manager. */
  z.strictObject({ action: z.literal('show'), id, path: z.string() }),
]);
export type SetAsideRequest = z.infer<typeof setAsideRequest>;

export const setAsideFileRequest = z.strictObject({ id, path: z.string() });
export type SetAsideFileRequest = z.infer<typeof setAsideFileRequest>;
