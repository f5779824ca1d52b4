/*
 * Settles which site a website gets while its records hold no intent yet. `chooseSite` returns
 * either the provisioning turned to an earlier copy, with which the call goes on, or a note that
 * ends the call; `reuse` and `requestNewSite` write the decision down. Both reserve the allocation
 * first and write the intent after it, and once the intent stands, later calls with the same
 * records skip this choice. A question to the person takes two calls, joined by the list in
 * `asked.json`.
 */
import { randomBytes } from 'node:crypto';
import { realpath } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { hasCode } from '../../base/errors/index.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import {
  boundedJson,
  LOCAL_QUERIES,
  LocalPreparationError,
  type LocalSite,
  plainPreparationDirectory,
} from '../app/index.ts';
import { type Destination, reserve } from './allocation.ts';
import { askNote, existingCopies } from './existing-copies.ts';
import { checkLeave } from './leave.ts';
import { newFile } from './new-file.ts';
import {
  creationJob,
  isTaken,
  listSites,
  type Provisioning,
  recordPlaces,
  type Stopped,
} from './provisioning.ts';

const MOST_COPIES = 1000;

/**
 * The folders that the last question offered. A later answer is held against them.
 */
const askedList = z.strictObject({
  at: z.iso.datetime(),
  copies: z.array(z.string()).max(MOST_COPIES),
});

/**
 * Finds out which site the website gets. It goes on with the site of an earlier copy; a new one is only asked for here,
 * and the Local app makes it in its own time.
 */
export async function chooseSite(provisioning: Provisioning): Promise<Provisioning | Stopped> {
  const { home, request, held, allocation, records } = provisioning;
  const sites = await listSites(provisioning);
  // The allocation may already name its site, as after a call that was cut off between reserving
  // it and writing the intent. `reuse` then simply finishes the work.
  if (allocation.site) return reuse(provisioning, allocation.site);
  // The website has a site and the person wants another, or it has lost the one that it had.
  if (held && held.setupId !== allocation.setupId) return requestNewSite(provisioning, sites);
  const existing = await existingCopies(home, request, sites);
  const { copies, marked, named } = existing;

  const { asked } = recordPlaces(records);
  const choice = request.localCopy;
  if (choice !== undefined) {
    // Without this file nothing was asked, and any answer is refused, "new" included. With it, a
    // folder has to be one of those offered.
    const offered = (await standingAt(asked))
      ? askedList.parse(await boundedJson(asked, 65_536)).copies
      : undefined;
    if (!offered || (choice !== 'new' && !offered.includes(choice)))
      throw new LocalPreparationError(
        'Setup has not asked about this copy yet. Call local-create without localCopy, ask the person about the copies it names, then pass their answer. No copy was created.',
      );
    if (choice === 'new') return requestNewSite(provisioning, sites);
    // The copies were looked up anew in this call, so one that has gone since the question is
    // noticed here.
    const chosen = copies.find(({ folder }) => folder === choice);
    if (!chosen)
      throw new LocalPreparationError(
        `${choice} is not a Trellane copy of this website on this computer. No copy was created. Call local-create without localCopy to list the existing copies again.`,
      );
    if (chosen.isPrepared)
      throw new LocalPreparationError(
        `${choice} was prepared by another app profile or account, so setup does not use it. No copy was created. Ask the person whether to make a new one, then call local-create with localCopy "new".`,
      );
    return reuse(provisioning, chosen.site);
  }

  // One marked copy settles it without a question if it isn't prepared elsewhere and nothing else
  // has a claim by marker. Sites in `named` don't count against it: a marked copy beside a plain
  // "harbor-bakery" is still used at once.
  const [own, ...others] = copies.filter((copy) => copy.marked);
  if (own && !own.isPrepared && !others.length && !marked.length)
    return reuse(provisioning, own.site);
  // Nothing was found that the person could mean, so there is nothing to ask.
  if (!copies.length && !marked.length && !named.length) return requestNewSite(provisioning, sites);
  await plainPreparationDirectory(records);
  const folders = copies.map(({ folder }) => folder);
  // Replaced with every question, so that an answer is measured by the latest list.
  await atomicFile(asked, JSON.stringify({ at: new Date().toISOString(), copies: folders }));
  return { state: 'attention', note: askNote(existing) };
}

async function reuse(provisioning: Provisioning, site: Destination): Promise<Provisioning> {
  const { request, records, leave } = provisioning;
  await checkLeave(leave);
  const allocation = { ...provisioning.allocation, site };
  // Reserved before the intent is written: if the call ends in between, the next one finds the
  // site in the allocation and goes on.
  await reserve(request, { ...provisioning, allocation }, leave);
  await plainPreparationDirectory(records);
  // An intent that is already there is kept. Should it name another site, `reservedSite` refuses
  // it when it compares the two.
  await newFile(recordPlaces(records).intent, JSON.stringify(site)).catch((error) => {
    if (!hasCode(error, 'EEXIST')) throw error;
  });
  // The target changes along with the allocation, because the checks that follow look for the site
  // by its target.
  return { ...provisioning, allocation, target: site };
}

async function requestNewSite(
  provisioning: Provisioning,
  sites: readonly LocalSite[],
): Promise<Stopped> {
  const { home, request, records, target, leave, provider } = provisioning;
  // Both the listing and the disk are consulted, since a folder can remain that Local doesn't
  // list. This comes before any writing, so a conflict leaves no reservation behind.
  if (isTaken(provisioning, sites) || (await standingAt(target.path)))
    throw new LocalPreparationError(
      'The reserved Local name or folder is occupied. Existing sites were preserved; inspect the conflict before continuing.',
    );
  const folder = join(home, 'Local Sites');
  // A folder that doesn't exist yet is fine; one that leads elsewhere would put the site outside
  // the expected path.
  if ((await standingAt(folder)) && (await realpath(folder)) !== folder)
    throw new LocalPreparationError(
      'The Local Sites folder is linked elsewhere. Use the provider procedure to select a safe destination.',
    );
  await reserve(request, provisioning, leave);
  await plainPreparationDirectory(records);
  // Directly before the request: once the intent is there, Local is never asked again.
  await checkLeave(leave);
  const { intent, job } = recordPlaces(records);
  try {
    // Of two calls that get this far, one creates the file and the other is told to wait. Because
    // it precedes the request, a crash leaves an intent without a site, which can be found out
    // later, and not a site that nobody recorded.
    await newFile(intent, JSON.stringify(target));
  } catch (error) {
    if (!hasCode(error, 'EEXIST')) throw error;
    return {
      state: 'pending',
      note: 'A Local creation attempt already exists. Check its status; do not create another copy.',
    };
  }
  // The password is 24 random bytes, written as 48 hexadecimal characters. It is passed on in this
  // request and stored nowhere here.
  const input = {
    ...target,
    environment: 'preferred',
    wpAdminUsername: 'brightfen',
    wpAdminPassword: randomBytes(24).toString('hex'),
    // Nobody gets its mail.
    wpAdminEmail: 'admin@trellane.invalid',
    goToSite: false,
  };
  // If this fails, the intent stays without a job file, and the next call judges by Local's
  // listing whether the site came to be.
  const answer = await provider({ query: LOCAL_QUERIES.addSite, variables: { input } });
  const { addSite } = z.object({ data: z.object({ addSite: creationJob }) }).parse(answer).data;
  // Later calls need the job's id to ask Local how far it is.
  await newFile(job, JSON.stringify(addSite));
  await checkLeave(leave);
  return {
    state: 'pending',
    note: 'Local is creating a separate blank site. If macOS asks for your password, enter it in Local’s dialog. Check local-status for progress.',
  };
}
