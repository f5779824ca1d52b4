import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { hashOf } from '../../../shared/hash.ts';
import { hasCode } from '../../base/errors/index.ts';
import { readSealed, type SecretStorage, saveSealed } from './sealed-file.ts';

const row = z.object({
  id: z.uuid(),
  fingerprint: z.string(),
  path: z.string(),
  recorded: z.number(),
  /** Gone as soon as the message is finished, unless it was refused. */
  body: z.unknown().optional(),
  /** Why it was refused. */
  reason: z.string().optional(),
  status: z.enum(['pending', 'sent', 'rejected', 'unknown']),
  retryAt: z.number().optional(),
  reference: z.string().optional(),
});
export type SupportOutboxRow = z.infer<typeof row>;

/** The messages on the disk: one sealed file for each, in a folder for each person. */
export class OutboxRows {
  readonly #root: string;
  readonly #secrets: SecretStorage;

  constructor(root: string, secrets: SecretStorage) {
    this.#root = root;
    this.#secrets = secrets;
  }

  file(actor: string, id: string) {
    return join(this.#dir(actor), id);
  }

  /** Nothing when there is no such message. One that cannot be read fails. */
  read(file: string): SupportOutboxRow | undefined {
    const text = readSealed(this.#secrets, file);
    return text === undefined ? undefined : row.parse(JSON.parse(text));
  }

  readable(file: string): SupportOutboxRow | undefined {
    try {
      return this.read(file);
    } catch {
      return undefined;
    }
  }

  save(file: string, message: SupportOutboxRow) {
    saveSealed(this.#secrets, file, JSON.stringify(message));
  }

  remove(file: string) {
    rmSync(file, { force: true });
  }

  /** The person's messages, newest first. One that cannot be read must not hold up the others. */
  of(actor: string): { file: string; row: SupportOutboxRow }[] {
    return this.#names(actor)
      .flatMap((id) => {
        const file = this.file(actor, id);
        const row = this.readable(file);
        return row ? [{ file, row }] : [];
      })
      .sort((one, other) => other.row.recorded - one.row.recorded);
  }

  #dir(actor: string) {
    return join(this.#root, hashOf(actor));
  }

  #names(actor: string) {
    try {
      return readdirSync(this.#dir(actor)).filter((name) => z.uuid().safeParse(name).success);
    } catch (error) {
      if (hasCode(error, 'ENOENT')) return [];
      throw error;
    }
  }
}
