import { sql } from 'kysely';
import { SUPPORT_ADDRESS } from '../../shared/product.ts';
import { type DeliverMail, type Mail, printMail } from '../base/mail.ts';
import { alone } from '../base/one-at-a-time.ts';
import type { Database, Row } from '../database/index.ts';
import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';

const ENDINGS = { 'image/png': 'png', 'image/jpeg': 'jpg', 'text/plain': 'txt' };

/** Support reads mails alone: without them a message lies here, and nobody knows of it. */
export function assertReachesSupport(deliver: DeliverMail) {
  if (deliver === printMail)
    throw new Refusal(
      400,
      'This service is not set up to send mail, so support would not get this. Choose “Email us” under “Contact us” instead.',
    );
}

/** Mails every message that waits for it to whoever answers for support. One that fails is tried again later. */
export const mailSupportMessages = (services: Mailing) =>
  // An instance of the service that ends waits for it: a mail that was not noted would go out again.
  alone(services.database, 'mail to support', () => mailAll(services));

type Mailing = Pick<Services, 'database' | 'deliver'>;

async function mailAll({ database, deliver }: Mailing) {
  for (let message = await nextDue(database); message; message = await nextDue(database)) {
    if ((await deliver(mailOf(message))) !== 'sent') continue;
    await database
      .updateTable('support_messages')
      .set({ mailed_at: new Date() })
      .where('id', '=', message.id)
      .execute();
  }
}

/** Nobody else takes the message before its next try, for which it waits twice as long each time. */
const nextDue = (database: Database) =>
  database
    .updateTable('support_messages')
    .set({
      mail_tries: sql`mail_tries + 1`,
      mail_due: sql`now() + least(power(2, mail_tries), 1440) * interval '1 minute'`,
    })
    .where('id', '=', ({ selectFrom }) =>
      selectFrom('support_messages')
        .select('id')
        .where('mailed_at', 'is', null)
        .where('mail_due', '<=', sql<Date>`now()`)
        .orderBy('created_at')
        .limit(1)
        .forUpdate()
        .skipLocked(),
    )
    .returningAll()
    .executeTakeFirst();

const mailOf = (message: Row<'support_messages'>): Mail => ({
  to: SUPPORT_ADDRESS,
  replyTo: message.email,
  subject: `Support (${message.category}) ${message.id}`,
  text: message.message,
  attachments: [
    ...message.attachments.map(({ type, data }, index) => ({
      filename: `attachment-${index + 1}.${ENDINGS[type]}`,
      contentType: type,
      content: Buffer.from(data, 'base64'),
    })),
    ...(message.diagnostics
      ? [{ filename: 'diagnostics.json', content: JSON.stringify(message.diagnostics, null, 2) }]
      : []),
  ],
});
