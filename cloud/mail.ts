import { spawn } from 'node:child_process';

export interface Mail {
  to: string;
  subject: string;
  text: string;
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
  ({ to, subject, text }) =>
    new Promise((resolve) => {
      const sending = spawn(program, ['-i', '-f', from, '--', to], {
        stdio: ['pipe', 'ignore', 'inherit'],
        timeout: 15_000,
      });
      const failed = (error: Error) => {
        console.error(`Mail to ${to}: ${error.message}`);
        resolve('failed');
      };
      sending.on('error', failed);
      sending.stdin.on('error', failed);
      sending.on('exit', (code) => resolve(code === 0 ? 'sent' : 'failed'));
      const header = Object.entries({
        From: `Trellane <${from}>`,
        To: to,
        Subject: `=?utf-8?B?${Buffer.from(subject).toString('base64')}?=`,
        'MIME-Version': '1.0',
        'Content-Type': 'text/plain; charset=utf-8',
        'Content-Transfer-Encoding': '8bit',
      });
      sending.stdin.end(
        `${header.map(([name, value]) => `${name}: ${value}\n`).join('')}\n${text}`,
      );
    });
