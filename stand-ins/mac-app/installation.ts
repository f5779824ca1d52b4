import { z } from 'zod';

/** What the app leaves for the installer, which works after it. */
export const installation = z.object({
  /** The process that must have ended. */
  process: z.int(),
  bundle: z.string(),
  update: z.string(),
  /** Starts the new version with these switches. */
  reopen: z.array(z.string()).optional(),
});
export type Installation = z.infer<typeof installation>;
