/*
 * Keeps problem reports from draft to delivery: a draft is stored under a hash of its content,
 * shown to the person, and then either sent to support or dismissed. Sending and dismissing first
 * look the report up by person and conversation, and what callers get back as a report has its
 * summary worked out anew from the stored details.
 */
import type { ProblemDetails, ProblemReport } from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import type { SupportDiagnostics } from '../../shared/support-diagnostics.ts';
import type { Database, Row } from '../database/index.ts';
import { changedElsewhere, notFound } from '../http/refusal.ts';
import { keepMessage } from '../support/index.ts';
import { impactOf } from './impact.ts';

export { assertNotRepairable } from './repairable.ts';

interface PersonsChat {
  userId: string;
  chatId: string;
}

/** The person's reports of one conversation, in the order in which they were prepared. */
export async function reportsOf(
  database: Database,
  { userId, chatId }: PersonsChat,
): Promise<ProblemReport[]> {
  const reports = await database
    .selectFrom('problem_reports')
    .selectAll()
    .where('user_id', '=', userId)
    .where('chat_id', '=', chatId)
    .orderBy('created_at')
    .execute();
  return reports.map((report) => recordOf(report, chatId));
}

/** Keeps a draft for the person. The same details for the same message are the same draft. */
export async function prepareReport(
  database: Database,
  { userId, chatId, incidentId }: PersonsChat & { incidentId: string },
  details: ProblemDetails,
): Promise<ProblemReport> {
  // The hash covers the summary as well as the details, so it stands for exactly what the person
  // gets to read.
  const draft = {
    user_id: userId,
    incident_id: incidentId,
    version: hashOf(JSON.stringify([impactOf(details), details])),
  };
  await database
    .insertInto('problem_reports')
    .values({ ...draft, chat_id: chatId, details: JSON.stringify(details) })
    .onConflict((conflict) => conflict.doNothing())
    .execute();
  // An insert that met an existing draft returns no row, so the draft is read back in either case.
  const report = await database
    .selectFrom('problem_reports')
    .selectAll()
    .where('user_id', '=', userId)
    .where('incident_id', '=', incidentId)
    .where('version', '=', draft.version)
    .executeTakeFirstOrThrow();
  return recordOf(report, chatId);
}

/** Hands the report to support, once, and answers under which reference they have it. */
export async function sendReport(
  database: Database,
  { email, ...place }: PersonsChat & { reportId: string; email: string },
  { version, diagnostics }: { version: string; diagnostics: SupportDiagnostics },
): Promise<string> {
  const report = await owned(database, place);
  // The person agreed to one version of the text, and nothing else may go out in their name.
  if (report.version !== version) throw changedElsewhere('report');
  // The report's id serves as the request's id, so a repeated attempt carries the same one. The
  // message is kept before the reference is stored: if the second step fails, the report still
  // counts as unsent and can be sent again.
  const reference = await keepMessage(database, place.userId, {
    requestId: report.id,
    email,
    category: 'bug',
    message: textOf(report.details),
    attachments: [],
    diagnostics,
  });
  // Only the first delivery is recorded; a later one leaves its reference and diagnostics as they
  // are.
  await database
    .updateTable('problem_reports')
    .set({ reference, diagnostics: JSON.stringify(diagnostics) })
    .where('id', '=', report.id)
    .where('reference', 'is', null)
    .execute();
  return reference;
}

/** What the person has read before they sent it. */
function textOf(details: ProblemDetails): string {
  const { observed, expected, error } = details.evidence ?? {};
  // Missing evidence leaves no gap. With only an error, the text is the summary, an empty line and
  // "Error: …".
  return [
    impactOf(details),
    observed && `What happened: ${observed}`,
    expected && `What was expected: ${expected}`,
    error && `Error: ${error}`,
  ]
    .filter(Boolean)
    .join('\n\n');
}

/**
 * The row stays and is only marked, so reportsOf still returns it.
 */
export async function dismissReport(database: Database, place: PersonsChat & { reportId: string }) {
  const { id } = await owned(database, place);
  await database
    .updateTable('problem_reports')
    .set({ dismissed: true })
    .where('id', '=', id)
    .execute();
}

/**
 * Somebody else's report, or one of another conversation, is answered just like one that does not
 * exist.
 */
async function owned(
  database: Database,
  { userId, chatId, reportId }: PersonsChat & { reportId: string },
) {
  const report = await database
    .selectFrom('problem_reports')
    .selectAll()
    .where('id', '=', reportId)
    .where('user_id', '=', userId)
    .where('chat_id', '=', chatId)
    .executeTakeFirst();
  if (!report) throw notFound('report');
  return report;
}

/**
 * Whether a report was sent is not stored by itself but follows from its reference; without one,
 * both fields are absent.
 */
const recordOf = (
  { id, version, details, reference, dismissed }: Row<'problem_reports'>,
  chatId: string,
): ProblemReport => ({
  id,
  chatId,
  version,
  dismissed,
  impact: impactOf(details),
  ...(details.evidence && { evidence: details.evidence }),
  ...(reference && { delivery: 'sent', reference }),
});
