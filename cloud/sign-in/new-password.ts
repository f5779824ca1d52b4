import { randomBytes } from 'node:crypto';
import { chmodSync, rmSync, writeFileSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Hono } from 'hono';
import { hashOf } from '../../shared/hash.ts';
import { Refusal } from '../http/refusal.ts';
import type { SignIn } from './index.ts';

// A person who has forgotten their password gets a link from whoever runs the service. The running service makes it, as
// nobody else can open an embedded database. Who may write into its data folder runs it, so a file there is the proof.

const PAGE = '/new-password-link';
const PROOF = 'X-Trellane-Proof';

const fileOf = (folder: string, proof: string) => join(folder, `new-password-${hashOf(proof)}`);

/** Asks the service on this machine for the link. */
export async function askForNewPassword(service: { folder: string; port: number }, email: string) {
  const proof = randomBytes(32).toString('hex');
  const file = fileOf(service.folder, proof);
  writeFileSync(file, email);
  // Whoever asks may be another account of this machine than the service.
  chmodSync(file, 0o644);
  try {
    const answer = await fetch(`http://127.0.0.1:${service.port}${PAGE}`, {
      method: 'POST',
      headers: { 'X-Forwarded-For': '127.0.0.1', [PROOF]: proof },
    }).catch(() => {
      throw new Error(`No service answers at port ${service.port}. Start it first.`);
    });
    const { link, error } = await answer.json();
    if (!link) throw new Error(error);
    return `${link}`;
  } finally {
    rmSync(file, { force: true });
  }
}

export const newPasswordLinks = (folder: string, signIn: SignIn) => (app: Hono) =>
  void app.post(PAGE, async (context) => {
    const file = fileOf(folder, context.req.header(PROOF) ?? '');
    const email = await readFile(file, 'utf8').catch(() => '');
    if (!email) throw new Refusal(403, 'This service has another data folder.');
    return context.json({ link: await signIn.newPasswordLink(email) });
  });
