import { z } from 'zod';
import { ACTION_PRIORITIES, UNFINISHED, type WorkflowTask } from '../../shared/cloud/index.ts';
import { beginningOf } from '../../shared/excerpt.ts';
import { Refusal } from '../http/refusal.ts';

/** Agents fill in what they have nothing for as well, with null or an empty text. */
const orNothing = <Schema extends z.ZodType>(schema: Schema) =>
  z.preprocess((value) => (value === null || value === '' ? undefined : value), schema);

const shortened = (longest: number) => (value: string) => beginningOf(value, longest);
const joined = (value: unknown) =>
  Array.isArray(value) && value.every((part) => typeof part === 'string')
    ? value.join('\n')
    : value;
const text = (longest: number) =>
  z.preprocess(joined, orNothing(z.string().default('').transform(shortened(longest))));
/** One thing alone may stand in place of a list, and several texts in place of one. */
const list = <Item extends z.ZodType>(item: Item, most: number) =>
  orNothing(
    z.preprocess(
      (value) => (value === undefined || Array.isArray(value) ? value : [value]),
      z.array(item).max(most).default([]),
    ),
  );
/** Agents have words of their own for it, such as "medium". */
const priority = z.preprocess(
  (value) => (typeof value === 'string' ? value.trim().toLowerCase() : value),
  z.enum(ACTION_PRIORITIES).catch('normal'),
);

const finding = z.object({
  title: text(200),
  details: text(12_000),
  priority,
  risks: text(4000),
  evidence: list(text(2000), 50),
  acceptance: text(6000),
  target: text(2000),
});
/** What was not clearly seen to be so does not count as passed. */
const check = z.object({ name: text(500), passed: z.boolean().catch(false), evidence: text(4000) });
const taskReport = z.object({
  summary: z.string().transform(shortened(12_000)),
  findings: list(finding, 100).transform((all) => all.filter(({ title }) => title.trim())),
  checks: list(check, 200),
  disposition: z.enum(UNFINISHED).optional().catch(undefined),
  question: text(12_000),
});
export type Report = z.infer<typeof taskReport>;

/** What an agent says at the end of an attempt. Only an assessment has findings: elsewhere nobody reads them. */
export function readReport(sent: unknown, phase: WorkflowTask['phase']): Report {
  const { findings, ...others } = Object(sent);
  const parsed = taskReport.safeParse(phase === 'generate' ? { findings, ...others } : others);
  if (parsed.success) return parsed.data;
  const [issue] = parsed.error.issues;
  throw new Refusal(
    400,
    `The report of this attempt is not complete (${issue?.path.join('.') || 'report'}).`,
  );
}
