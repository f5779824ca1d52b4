import { z } from 'zod';
import { request } from './request.ts';
import { emailAddress } from './written.ts';

const MiB = 1024 * 1024;
export const LARGEST_ATTACHMENT = 2 * MiB;
export const MOST_ATTACHMENTS = 3;

export const supportAttachmentTypes = ['image/png', 'image/jpeg', 'text/plain'] as const;
export const supportCategories = ['bug', 'idea', 'question', 'other'] as const;

const attachment = z.strictObject({
  type: z.enum(supportAttachmentTypes),
  /** In Base64. */
  data: z
    .string()
    .min(4)
    .max(Math.ceil(LARGEST_ATTACHMENT / 3) * 4)
    .regex(/^[A-Za-z0-9+/]+={0,2}$/),
});
export type SupportAttachment = z.infer<typeof attachment>;

const supportMessage = z.strictObject({
  /** One for each draft: sent again, it is the same message. */
  requestId: z.uuid(),
  email: emailAddress,
  message: z
    .string()
    .trim()
    .min(1, 'Write a message.')
    .max(10_000, 'A message takes at most 10,000 characters.'),
  category: z.enum(supportCategories),
  attachments: z.array(attachment).max(MOST_ATTACHMENTS),
  diagnostics: z.unknown().optional(),
});
export type SupportMessage = z.infer<typeof supportMessage>;

export const supportRequests = {
  submit: request('POST', '/api/support', {
    body: supportMessage,
    answer: z.object({ status: z.literal('sent'), reference: z.string() }),
    maxBytes: 9 * MiB,
  }),
};

/** A message that the desktop app keeps until the service has it, as the window sees it. */
export interface LocalSupportSubmission {
  id: string;
  path: string;
  status: 'pending' | 'sent' | 'rejected' | 'unknown';
  reference: string | undefined;
  /** In milliseconds. */
  recorded: number;
  /** It was refused, and its person can have it back. */
  isKept: boolean;
}

/** A message that was refused after its person had left it to the app. */
export interface RefusedSupportMessage {
  message: SupportMessage;
  reason: string;
}
