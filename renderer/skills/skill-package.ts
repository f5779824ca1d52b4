import { z } from 'zod';

const text = z
  .string('The name, description and instructions of a skill package are texts.')
  .default('');

/** A skill as one JSON object, uploaded or written by an agent. What else it holds is left aside. */
export const skillPackage = z.object(
  {
    name: text,
    description: text,
    instructions: text,
    defaults: z.json().default({}),
    files: z.json().default({}),
  },
  'A skill package is one JSON object with a name and instructions.',
);
export type SkillPackage = z.infer<typeof skillPackage>;
