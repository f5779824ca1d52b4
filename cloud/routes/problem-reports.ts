import type { problemReportRequests } from '../../shared/cloud/index.ts';
import { assertAsked } from '../agent-tools/index.ts';
import type { Database } from '../database/index.ts';
import { notFound } from '../http/refusal.ts';
import type { Routes } from '../http/route.ts';
import {
  assertNotRepairable,
  dismissReport,
  prepareReport,
  reportsOf,
  sendReport,
} from '../problem-reports/index.ts';
import { signedIn } from '../rights/index.ts';
import { assertReachesSupport, checkedDiagnostics } from '../support/index.ts';

/** Reports are the person's own, also in the conversation of an Action, which others read too. */
export const problemReportRoutes: Routes<typeof problemReportRequests> = {
  list: signedIn(async ({ database, user, parts }) => {
    await writtenIn(database, { userId: user.id, chatId: parts.chat });
    return { reports: await reportsOf(database, { userId: user.id, chatId: parts.chat }) };
  }),

  prepare: signedIn(async ({ user, parts, body: { incidentId, details }, ...store }) => {
    const { database } = store;
    const place = { userId: user.id, chatId: parts.chat };
    await assertAsked(database, { ...place, messageId: incidentId });
    await assertNotRepairable(store, { ...place, incidentId }, details);
    return { report: await prepareReport(database, { ...place, incidentId }, details) };
  }),

  send: signedIn(async ({ database, deliver, user, parts, body: { version, diagnostics } }) => {
    assertReachesSupport(deliver);
    const { id: userId, email } = user;
    const place = { userId, email, chatId: parts.chat, reportId: parts.report };
    const content = { version, diagnostics: checkedDiagnostics(diagnostics) };
    return { status: 'sent' as const, reference: await sendReport(database, place, content) };
  }),

  dismiss: signedIn(async ({ database, user, parts }) => {
    const place = { userId: user.id, chatId: parts.chat, reportId: parts.report };
    await dismissReport(database, place);
    return {};
  }),
};

/** The person's own conversation, or one of an Action that they have a part in. */
async function writtenIn(
  database: Database,
  { userId, chatId }: { userId: string; chatId: string },
) {
  const chat = await database
    .selectFrom('chats')
    .select('id')
    .where('id', '=', chatId)
    .where((chat) => chat.or([chat('user_id', '=', userId), chat('task_id', 'is not', null)]))
    .executeTakeFirst();
  if (!chat) throw notFound('conversation');
}
