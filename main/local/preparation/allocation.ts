import { createHash } from 'node:crypto';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { hasCode } from '../../base/errors/index.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import {
  boundedJson,
  LocalPreparationError,
  type LocalPreparationRequest,
  trellaneCopyPrefix,
} from '../app/index.ts';
import { checkLeave, type Leave } from './leave.ts';
import { newFile } from './new-file.ts';
import { ownFolder } from './step.ts';

/** A site of the Local app, by the names that it gets or has. */
export const destination = z.strictObject({
  name: z.string(),
  domain: z.string(),
  path: z.string(),
});
export type Destination = z.infer<typeof destination>;

// Compared as text, so its members keep their order.
const localAllocation = z.strictObject({
  owner: z.tuple([z.string(), z.string(), z.string()]),
  /** The setup that had the records made; later ones go on with them. A "+" stands for each time that it began anew. */
  setupId: z.string().min(1),
  url: z.string(),
  /** An earlier copy that is used again. */
  site: destination.optional(),
});
/** Which site of the Local app belongs to a website of a person, so that no two setups make two. */
export type LocalAllocation = z.infer<typeof localAllocation>;

const digestOf = (...parts: string[]) =>
  createHash('sha256').update(JSON.stringify(parts)).digest('hex');

/** Whose site of the Local app it is. */
export const ownerOf = ({ userId, orgId, website }: LocalPreparationRequest) =>
  [userId, orgId, website.id] as const;

/** Where the website's newest allocation lies, and the one that this setup goes on with. */
function allocationFiles(request: LocalPreparationRequest) {
  const fileOf = (...parts: string[]) =>
    join(request.root, 'local-provision-bindings', `${digestOf(...parts)}.json`);
  const owner = ownerOf(request);
  return { newest: fileOf(...owner), ofSetup: fileOf(...owner, request.setupId) };
}

/**
 * A setup that was given up may have had another site made. The one before it still finds its own then. Fails when what
 * is saved can't be read, or is somebody else's.
 */
export async function savedAllocation(
  request: LocalPreparationRequest,
): Promise<LocalAllocation | undefined> {
  const { newest, ofSetup } = allocationFiles(request);
  return (await readAllocation(request, ofSetup)) ?? (await readAllocation(request, newest));
}

async function readAllocation(request: LocalPreparationRequest, file: string) {
  if (!(await standingAt(file))) return undefined;
  const allocation = localAllocation.parse(await boundedJson(file, 16_384));
  if (JSON.stringify(allocation.owner) !== JSON.stringify(ownerOf(request)))
    throw new Error('This allocation belongs to another website.');
  return allocation;
}

const newAllocation = (request: LocalPreparationRequest, setupId: string): LocalAllocation => ({
  owner: [...ownerOf(request)],
  setupId,
  url: request.website.url,
});

export const firstAllocation = (request: LocalPreparationRequest): LocalAllocation =>
  newAllocation(request, request.setupId);

/** Whether this very setup has asked the Local app for the site. */
export const isMadeBySetup = ({ setupId }: LocalPreparationRequest, held: LocalAllocation) =>
  !held.site && held.setupId.startsWith(setupId);

/** One with new records, for a site beside the one that is held. */
export const nextAllocation = (
  request: LocalPreparationRequest,
  { setupId }: LocalAllocation,
): LocalAllocation =>
  newAllocation(request, setupId.startsWith(request.setupId) ? `${setupId}+` : request.setupId);

/** Where the website's records lie, and which site it uses or will use. */
export function layoutOf(
  home: string,
  { root }: LocalPreparationRequest,
  { owner, setupId, url, site }: LocalAllocation,
): { records: string; target: Destination } {
  const key = digestOf(...owner, setupId);
  const name = trellaneCopyPrefix(url) + key.slice(0, 12);
  return {
    records: join(root, 'local-provision', key),
    target: site ?? {
      name,
      domain: `${name}.local`,
      path: join(home, 'Local Sites', name),
    },
  };
}

/** Saves the allocation, in the place of the one that is held. */
export async function reserve(
  request: LocalPreparationRequest,
  { held, allocation }: { held: LocalAllocation | undefined; allocation: LocalAllocation },
  leave: Leave,
): Promise<void> {
  const { newest, ofSetup } = allocationFiles(request);
  const text = JSON.stringify(allocation);
  const isHeld = JSON.stringify(held) === text;
  if (isHeld && (await standingAt(ofSetup))) return;
  await checkLeave(leave);
  await ownFolder(dirname(newest), 'The Local allocation folder is linked.');
  if (!held)
    await newFile(newest, text).catch(async (error) => {
      if (!hasCode(error, 'EEXIST')) throw error;
      if (JSON.stringify(await readAllocation(request, newest)) !== text)
        throw new LocalPreparationError(
          'Another setup already reserved this website’s Local site. Retry local-status to reuse it; no second site was created.',
        );
    });
  else if (!isHeld) await atomicFile(newest, text);
  await atomicFile(ofSetup, text);
}
