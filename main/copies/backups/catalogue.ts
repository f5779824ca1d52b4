import { readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { hashOf } from '../../../shared/hash.ts';
import { atomicFile, madeFolder, standingAt } from '../../base/files/index.ts';
import { CONTEXT_CHANGED } from './copy-request.ts';

const MOST_BYTES = 1024;

const catalogue = z.strictObject({
  schema: z.literal(1),
  key: z.string().regex(/^[0-9a-f]{64}$/),
  operationId: z.uuid(),
  /** The service need not keep its export any longer. */
  remoteReleased: z.boolean().optional(),
});
/** Which copy is the current one of its key. */
export type Catalogue = z.infer<typeof catalogue>;

/** Each attempt at an Action has a copy of its own; without an attempt it is the one of the website's setup. */
export const copyKey = (of: {
  deviceId: string;
  actor: string;
  orgId: string;
  siteId: string;
  binding: string;
  attempt: string | null;
}) => hashOf(JSON.stringify([of.deviceId, of.actor, of.orgId, of.siteId, of.binding, of.attempt]));

/** The same where a new copy may begin: a power cut leaves an empty file, by which nobody finds the former one. */
export const currentCatalogue = (root: string, key: string): Promise<Catalogue | undefined> =>
  readCatalogue(root, key).catch((error) => {
    if (error instanceof SyntaxError || error instanceof z.ZodError) return undefined;
    throw error;
  });

export async function readCatalogue(root: string, key: string): Promise<Catalogue | undefined> {
  const file = fileOf(root, key);
  const found = await standingAt(file);
  if (!found) return;
  if (!found.isFile() || found.nlink > 1 || found.size > MOST_BYTES)
    throw new Error(CONTEXT_CHANGED);
  const known = catalogue.parse(JSON.parse(await readFile(file, 'utf8')));
  if (known.key !== key) throw new Error(CONTEXT_CHANGED);
  return known;
}

export const saveCatalogue = (root: string, known: Catalogue) =>
  atomicFile(fileOf(root, known.key), JSON.stringify(known));

/** Forgets a copy that is gone, whichever key it had. */
export async function removeCatalogueOf(root: string, operationId: string) {
  for (const name of await readdir(root)) {
    const [, key] = /^([0-9a-f]{64})\.json$/.exec(name) ?? [];
    const known = key && (await readCatalogue(root, key).catch(() => undefined));
    if (known && known.operationId === operationId) await rm(fileOf(root, known.key));
  }
}

const fileOf = (root: string, key: string) => join(root, `${key}.json`);

/** Makes the folder where it is missing. Whatever else stands there was not made by the app. */
export async function demandPrivateFolder(folder: string) {
  if ((await madeFolder(folder)) !== 'private')
    throw new Error('The private website backup directory needs attention.');
}
