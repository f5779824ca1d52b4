import { randomBytes, randomUUID } from 'node:crypto';
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { supportRequests } from '../../shared/cloud/index.ts';
import { SUPPORT_ADDRESS } from '../../shared/product.ts';
import { printMail, sendmail } from '../base/mail.ts';
import { keepMessage, mailSupportMessages } from '../support/index.ts';
import { type Person, startTestCloud, type TestCloud } from '../test-cloud.ts';

let cloud: TestCloud;
let person: Person;
beforeAll(async () => {
  cloud = await startTestCloud();
  person = await cloud.person('person@example.com');
});
afterAll(() => cloud.close());

const screenshot = randomBytes(2 * 1024 * 1024);
const image = { type: 'image/png' as const, data: screenshot.toString('base64') };
const message = (more = {}) => ({
  body: {
    requestId: randomUUID(),
    email: 'person@example.com',
    message: 'Це не працює',
    category: 'bug' as const,
    attachments: [],
    diagnostics: {
      version: '0.1.0',
      platform: 'linux',
      collectedAt: '2026-05-04T10:11:12Z',
      path: 'a',
    },
    ...more,
  },
});

test('a message that comes twice is kept and mailed once, with its files', async () => {
  const draft = message({ attachments: [image, image, image] });
  const [first, second] = await Promise.all([
    person.ask(supportRequests.submit, draft),
    person.ask(supportRequests.submit, draft),
  ]);
  expect(second.reference).toBe(first.reference);
  await expect.poll(() => cloud.mails).toHaveLength(1);
  const [mail] = cloud.mails;
  expect(mail).toMatchObject({ to: SUPPORT_ADDRESS, replyTo: 'person@example.com' });
  expect(mail?.subject).toContain(first.reference);
  expect(screenshot.equals(mail?.attachments?.[2]?.content as Buffer)).toBe(true);
  expect(mail?.attachments?.[3]?.content).not.toContain('path');
  expect((await person.ask(supportRequests.submit, draft)).reference).toBe(first.reference);
  expect(cloud.mails).toHaveLength(1);
});

test.each([
  ['without an address', { email: 'nobody' }],
  ['of spaces', { message: ' ' }],
  ['with a fourth file', { attachments: Array(4).fill({ type: 'text/plain', data: 'AAAA' }) }],
  ['with a file of another kind', { attachments: [{ type: 'image/gif', data: 'AAAA' }] }],
  ['with broken diagnostics', { diagnostics: { version: 'latest' } }],
])('a message %s is refused', async (_, fault) => {
  expect((await person.send(supportRequests.submit, message(fault))).status).toBe(400);
});

test('where no mail is sent, nobody is told that support has the message', async () => {
  const silent = await startTestCloud({ deliver: printMail });
  const writer = await silent.person('person@example.com');
  expect(await writer.send(supportRequests.submit, message())).toMatchObject({
    status: 400,
    error: expect.stringContaining('support would not get this'),
  });
  await silent.close();
});

test('a mail that could not be sent goes out later, as the mail program takes it', async () => {
  // A service that mails nothing by itself meanwhile.
  const quiet = await startTestCloud();
  const { database } = quiet;
  const { user } = await quiet.person('person@example.com');
  const note = Buffer.from('Перший рядок\r\nдругий').toString('base64');
  const { body } = message({ attachments: [{ type: 'text/plain', data: note }] });
  const reference = await keepMessage(database, user.id, { ...body, diagnostics: null });
  const mailedAt = async () =>
    (await database.selectFrom('support_messages').select('mailed_at').executeTakeFirstOrThrow())
      .mailed_at;
  const folder = mkdtempSync(join(tmpdir(), 'mail-'));
  const program = join(folder, 'sendmail');
  const mailedNow = async () => {
    const due = { mailed_at: null, mail_due: new Date(0) };
    await database.updateTable('support_messages').set(due).execute();
    await mailSupportMessages({ database, deliver: sendmail(program, 'cloud@example.com') });
    return mailedAt();
  };
  expect(await mailedNow()).toBeNull();
  writeFileSync(program, `#!/bin/sh\ncat > '${folder}/mail'\n`, { mode: 0o755 });
  expect(await mailedNow()).not.toBeNull();
  const mail = readFileSync(join(folder, 'mail'), 'utf8');
  expect(mail).toContain(reference);
  expect(mail).not.toContain('\r');
  expect(mail.replaceAll('\n', '')).toContain(note);
  await quiet.close();
});
