import { composeBrightfenInstructions } from '../../main/context/runtime-content/index.ts';

/** When every procedure stood whole in the instructions, in bytes. */
const WHOLE = 62_951;

/** What an Action's attempt reads before its first word costs money and time at each of them. */
export const measure = async () => [
  {
    name: 'the instructions of an Action’s attempt, against all procedures whole',
    ratio: Buffer.byteLength(composeBrightfenInstructions('project')) / WHOLE,
    limit: 0.5,
  },
];
