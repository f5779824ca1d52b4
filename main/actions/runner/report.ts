import { UNFINISHED } from '../../../shared/cloud/index.ts';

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

/** Finds the report at the end of what an agent wrote. Nothing but white space may follow it. */
export function parseTaskReport(text: string): TaskReport {
  const bare = text.trim().replace(/\s*```$/, '');
  for (const start of objectsIn(bare).reverse())
    try {
      const report = JSON.parse(bare.slice(start));
      if (typeof report.summary === 'string') return report;
    } catch {}
  throw new Error('Agent did not return a complete structured task report.');
}

/** What comes before the report, for the people who watch. It may still be written. */
export function taskProgressText(text: string): string {
  const report = objectsIn(text).find((start) => lastsToTheEnd(text.slice(start)));
  const words = report === undefined ? text : text.slice(0, report).trimEnd();
  return words.replace(/(?:^|\s*\n)[ \t]*```(?:json)?\s*$/, '');
}

/**
 * Where lines begin with an object, also behind the start of a fence: the report, parts of it, and whatever else an agent
 * writes as JSON.
 */
const objectsIn = (text: string) =>
  [...text.matchAll(/(?<=^[ \t]*(?:```(?:json)?[ \t]*)?)\{/gm)].map(({ index }) => index);

/** Whether nothing but a fence follows the object, as far as it is written. */
function lastsToTheEnd(json: string): boolean {
  let depth = 0;
  for (const { 0: sign, index } of json.matchAll(/"(?:[^"\\]|\\.)*(?:"|$)|[{}]/gs)) {
    if (sign === '{') depth++;
    if (sign === '}' && --depth === 0) return /^\s*(?:```)?\s*$/.test(json.slice(index + 1));
  }
  return true;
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
