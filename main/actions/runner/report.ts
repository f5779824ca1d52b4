import { UNFINISHED } from '../../../shared/cloud/index.ts';
import { isObject } from '../../../shared/parsed.ts';

/** What an Action's agent is told of its end, in every prompt. */
export const output =
  'Return ONLY JSON: {"summary":"what was observed or changed","findings":[{"title":"concrete proposed change","details":"implementation scope","priority":"low|normal|high|urgent","risks":"risks","evidence":["observed source and fact"],"acceptance":"verifiable outcome","target":"stable affected URL or file"}],"checks":[{"name":"acceptance check","passed":true,"evidence":"actual observation and source"}]}. If you need user action or the task is impossible, return summary plus disposition="waiting_for_user" or "impossible" and question with the concrete request/explanation. Never invent checks. Findings are only for the generate phase. An empty checks list cannot pass QA.';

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
  const bare = text
    .trim()
    .replace(/^```(?:json)?\s*/, '')
    .replace(/\s*```$/, '');
  const start = /^[ \t]*[{[]/m.exec(bare)?.index;
  try {
    const report = start === undefined ? undefined : JSON.parse(bare.slice(start));
    if (isObject(report) && typeof report.summary === 'string')
      return report as typeof report & TaskReport;
  } catch {}
  throw new Error('Agent did not return a complete structured task report.');
}

/** What comes before the report, for the people who watch. */
export function taskProgressText(text: string): string {
  const report = /^[ \t]*(?:[{[]|```)/m.exec(text);
  return report ? text.slice(0, report.index).trimEnd() : text;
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
