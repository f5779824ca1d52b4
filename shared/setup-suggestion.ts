import { z } from 'zod';
import { deliveryMode, repositoryName } from './cloud/index.ts';

/** One line that looks like what it is: no blanks around it, and nothing that moves or hides text. */
const line = (longest: number) =>
  z
    .string()
    .min(1)
    .max(longest)
    .refine((text) => text === text.trim())
    .regex(/^[^\p{Cc}\u2028-\u202e\u2066-\u2069]*$/u);
const word = (longest: number) => line(longest).regex(/^\S+$/);

/** What an agent proposes for a step of a website's setup. Nothing is saved until the person confirms it there. */
export const setupSuggestion = z.discriminatedUnion('step', [
  z.object({
    step: z.literal('hosting'),
    hostingId: z.string(),
    server: z.object({
      hostname: word(253),
      username: word(64),
      port: z.int().min(1).max(65_535),
    }),
  }),
  z.object({ step: z.literal('website'), hostingId: z.string(), website: line(253) }),
  z
    .object({
      step: z.literal('workflow'),
      siteId: z.string(),
      workflow: deliveryMode.optional(),
      repository: repositoryName.max(250).optional(),
    })
    .refine(({ workflow, repository }) => workflow || repository),
]);
export type SetupSuggestion = z.infer<typeof setupSuggestion>;
