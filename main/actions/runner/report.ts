import { UNFINISHED } from '../../../shared/cloud/index.ts';
import { isObject, parsedJson } from '../../../shared/parsed.ts';

/** What an Action's agent is told of its end, in every prompt. */
export const output =
  'Return ONLY JSON: {"summary":"what was observed or changed","findings":[{"title":"concrete proposed change, of an update with its new version","details":"implementation scope","priority":"low|normal|high|urgent","risks":"risks","evidence":["observed source and fact"],"acceptance":"verifiable outcome","target":"stable affected URL or file"}],"checks":[{"name":"acceptance check","passed":true,"evidence":"actual observation and source"}]}. If you need user action or the task is impossible, return summary plus disposition="waiting_for_user" or "impossible" and question with the concrete request/explanation. Never invent checks. Findings are only for the generate phase. An empty checks list cannot pass QA.';

/** The cloud checks all but the summary. */
export interface TaskReport {
  summary: string;
  checks?: unknown;
  disposition?: unknown;
  question?: unknown;
}

/** Whether the work ended before its end. Some agents name other words when all is well. */
export const isUnfinished = ({ disposition }: TaskReport) =>
  UNFINISHED.some((word) => word === disposition);

/** Finds the last report in what an agent wrote. Some add a friendly word to it. */
export function parseTaskReport(text: string): TaskReport {
  let report: TaskReport | undefined;
  let end = 0;
  for (const start of objectsIn(text)) {
    // Parts of an object are no reports of their own.
    if (start < end) continue;
    const json = objectAt(text.slice(start));
    const value = parsedJson(json);
    if (isObject(value)) end = start + json.length;
    if (isReport(value)) report = value;
  }
  if (report) return report;
  throw new Error('Agent did not return a complete structured task report.');
}

const isReport = (value: unknown): value is TaskReport =>
  isObject(value) && typeof value.summary === 'string';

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
export function reportText(report: TaskReport, notes: readonly string[]): string {
  const { summary, checks, question } = report;
  const lines = (Array.isArray(checks) ? checks : []).map((check) => {
    const { name, passed, evidence } = Object(check);
    return `- ${passed === true ? 'Passed' : 'Needs attention'}: ${name} — ${evidence}`;
  });
  const asked = isUnfinished(report) && typeof question === 'string' ? question : '';
  return [summary, lines.join('\n'), asked, ...notes].filter(Boolean).join('\n\n');
}
