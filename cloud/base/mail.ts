import { spawn } from 'node:child_process';
import MailComposer from 'nodemailer/lib/mail-composer/index.js';

export interface Mail {
  to: string;
  subject: string;
  text: string;
  /** Who gets the answer, if not the sender. */
  replyTo?: string;
  attachments?: { filename: string; contentType?: string; content: string | Buffer }[];
}

/** Sends a mail and answers how that went: "sent", "failed" or "not-configured". */
export type DeliverMail = (mail: Mail) => Promise<string>;

/** Without a mail program, the links that people wait for can be passed on from the service's output. */
export const printMail: DeliverMail = async ({ to, text }) => {
  console.log(
    `No mail program is set (TRELLANE_SENDMAIL), so this was not sent to ${to}:\n${text}`,
  );
  return 'not-configured';
};

/** Hands each mail to a program that takes it as the systems' own "sendmail" does. */
export const sendmail =
  (program: string, from: string): DeliverMail =>
  async (mail) => {
    const sender = { name: 'Trellane', address: from };
    const composer = new MailComposer({ ...mail, from: sender, newline: 'unix' });
    const text = await composer.compile().build();
    return new Promise((resolve) => {
      const sending = spawn(program, ['-i', '-f', from, '--', mail.to], {
        stdio: ['pipe', 'ignore', 'inherit'],
        timeout: 15_000,
      });
      const failed = (error: Error) => {
        console.error(`Mail to ${mail.to}: ${error.message}`);
        resolve('failed');
      };
      sending.on('error', failed);
      sending.stdin.on('error', failed);
      sending.on('exit', (code) => resolve(code === 0 ? 'sent' : 'failed'));
      sending.stdin.end(text);
    });
  };
