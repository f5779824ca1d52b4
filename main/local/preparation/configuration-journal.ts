import { randomBytes } from 'node:crypto';
import { join } from 'node:path';
import { z } from 'zod';
import { standingAt } from '../../base/files/index.ts';
import { boundedJson, LocalPreparationError } from '../app/index.ts';
import { newFile } from './new-file.ts';
import { isWebAddress, storedAddresses } from './website-address.ts';
import type { WebsiteDatabase } from './website-database.ts';

// Compared as text, so its members keep their order.
const identity = z.strictObject({
  jobId: z.string(),
  database: z.string(),
  target: z.string(),
  url: z.string(),
  siteId: z.string(),
});

const configurationJournal = z.strictObject({
  identity,
  /** The website's keys and the name of its guard are made of it. */
  token: z.string().regex(/^[0-9a-f]{64}$/),
  /** Under which the copied database knew itself, and its settings, where they had another one. */
  previousUrls: z.array(z.string().refine(isWebAddress)).min(2),
});
export type ConfigurationJournal = z.infer<typeof configurationJournal>;

/** From the moment when it is there, the prepared files are a website of its own. */
export const journalFile = (records: string) => join(records, 'configuration/intent.json');

/** The saved journal, or a new one for a database whose addresses were not changed yet. */
export async function openJournal(
  records: string,
  owner: z.infer<typeof identity>,
  database: WebsiteDatabase,
  knownAddress: string | undefined,
): Promise<ConfigurationJournal> {
  const file = journalFile(records);
  if (await standingAt(file)) {
    const saved = configurationJournal.parse(await boundedJson(file, 16_384));
    if (JSON.stringify(saved.identity) !== JSON.stringify(owner))
      throw new LocalPreparationError(
        'The configuration belongs to another import or destination. Its files and database were preserved.',
      );
    return saved;
  }
  const stored = await storedAddresses(database);
  const previousUrls = knownAddress ? [...stored, knownAddress] : stored;
  if (stored.length !== 2 || !previousUrls.every(isWebAddress))
    throw new LocalPreparationError('The copied website URLs could not be verified.');
  const journal = { identity: owner, token: randomBytes(32).toString('hex'), previousUrls };
  await newFile(file, JSON.stringify(journal));
  return journal;
}
