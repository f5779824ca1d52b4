import { type ActionReport, readReport } from '../../../shared/action-report.ts';
import type { WorkflowTask } from '../../../shared/cloud/index.ts';
import { isObject, parsedJson } from '../../../shared/parsed.ts';

/** What an Action's agent is told of its end, in every prompt. */
export const output =
  'Return ONLY JSON: {"summary":"what was observed or changed","findings":[{"title":"concrete proposed change, of an update with its new version","details":"implementation scope","priority":"low|normal|high|urgent","risks":"risks","evidence":["observed source and fact"],"acceptance":"outcome that a later check can read off the website, without a browser or a mailbox","target":"stable affected URL or file, of a plugin or theme its slug alone, of an account its login name alone","updates":[{"name":"slug of the plugin or theme, which is the name of its folder and not its title; or wordpress or php","to":"newer version to which this updates it"}],"repeats":"id of the Action about the same thing in recovery.earlierActions, or empty"}],"checks":[{"name":"acceptance check","passed":true,"evidence":"actual observation and source"}]}. If you need user action or the task is impossible, return summary plus disposition="waiting_for_user" or "impossible" and question with the concrete request/explanation. Never invent checks. Findings are only for the generate phase. An empty checks list cannot pass QA.';

/** Whether the work ended before its end. Some agents name other words when all is well. */
export const isUnfinished = ({ disposition }: ActionReport) => disposition !== undefined;

/**
 * Finds the last report in what an agent wrote, as the service reads it. Some add a friendly word to it. Where there is none
 * that can be read, it answers what is wrong with it; and of one that can be, what its agent has left out.
 */
export function reportIn(text: string, phase: WorkflowTask['phase']): ReportRead {
  let report: unknown;
  for (const { json, value } of writtenIn(text)) {
    if (isReport(value)) report = value;
    // An earlier one doesn't say how the work has ended.
    else if (!value && /^\{\s*"summary"/.test(json)) report = undefined;
  }
  if (!report) return { problem: 'There is no JSON object with a summary that can be parsed.' };
  const read = readReport(report, phase);
  if ('unreadable' in read) return { problem: `This part is not as described: ${read.unreadable}` };
  const { checks, findings } = read.report;
  const unsaid = phase === 'qa' && checks.find(({ passed }) => passed === undefined);
  if (unsaid) return { problem: `"passed" is neither true nor false: ${unsaid.name}` };
  const titles = findings.filter(({ updates }) => !updates).map(({ title }) => `“${title}”`);
  return titles.length ? { ...read, problem: `${UPDATES_UNSAID}: ${titles.join(', ')}` } : read;
}
/** With both, it counts as it is where asking again brings no better one. */
type ReportRead =
  { report: ActionReport; problem?: never } | { report?: ActionReport; problem: string };

const UPDATES_UNSAID =
  'It is not said in updates what these findings bring to which version, each with its name and that version as texts, or an empty list where they update nothing';

const isReport = (value: unknown) => isObject(value) && typeof value.summary === 'string';

/** What comes before the report, for the people who watch. It may still be written. */
export function taskProgressText(text: string): string {
  const report = objectsIn(text).find((start) => beginsReport(text.slice(start)));
  const words = report === undefined ? text : text.slice(0, report).trimEnd();
  return words.replace(/(?:^|\s*\n)[ \t]*```(?:json)?\s*$/, '');
}

/**
 * Where lines begin with an object, also behind the start of a fence: the report, parts of it, and whatever else an agent
 * writes as JSON.
 */
const objectsIn = (text: string) =>
  [...text.matchAll(/(?<=^[ \t]*(?:```(?:json)?[ \t]*)?)\{/gm)].map(({ index }) => index);

/** All of these, and what can be read of each. Parts of an object are none of their own. */
export function writtenIn(text: string): { json: string; value: unknown }[] {
  let end = 0;
  return objectsIn(text).flatMap((start) => {
    if (start < end) return [];
    const json = objectAt(text.slice(start));
    const value = parsedJson(json);
    if (isObject(value)) end = start + json.length;
    return [{ json, value }];
  });
}

/** The object that a text begins with, as far as it is written. */
function objectAt(text: string): string {
  let depth = 0;
  for (const { 0: sign, index } of text.matchAll(/"(?:[^"\\]|\\.)*(?:"|$)|[{}]/gs)) {
    if (sign === '{') depth++;
    if (sign === '}' && --depth === 0) return text.slice(0, index + 1);
  }
  return text;
}

/** Whether the text begins with the report, or with what may become it: nothing but a fence follows. */
function beginsReport(text: string): boolean {
  const json = objectAt(text);
  return /^\s*(?:```)?\s*$/.test(text.slice(json.length)) || isReport(parsedJson(json));
}

/** The report as people read it; a question that nobody sees would wait for ever. */
export function reportText(report: ActionReport, notes: readonly string[]): string {
  const { summary, checks, question } = report;
  const lines = checks.map(
    ({ name, passed, evidence }) =>
      `- ${passed ? 'Passed' : 'Needs attention'}: ${name} — ${evidence}`,
  );
  const asked = isUnfinished(report) ? question : '';
  return [summary, lines.join('\n'), asked, ...notes].filter(Boolean).join('\n\n');
}
