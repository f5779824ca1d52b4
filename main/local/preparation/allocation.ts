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
  /** The first setup of the website here. Later ones go on with its records. */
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

const allocationFile = (request: LocalPreparationRequest) =>
  join(request.root, 'local-provision-bindings', `${digestOf(...ownerOf(request))}.json`);

/** Fails when what is saved can't be read, or is somebody else's. */
export async function savedAllocation(
  request: LocalPreparationRequest,
): Promise<LocalAllocation | undefined> {
  const file = allocationFile(request);
  if (!(await standingAt(file))) return undefined;
  const allocation = localAllocation.parse(await boundedJson(file, 16_384));
  if (JSON.stringify(allocation.owner) !== JSON.stringify(ownerOf(request)))
    throw new Error('This allocation belongs to another website.');
  return allocation;
}

/** Where the website's records lie, and which site it uses or will use. */
export function layoutOf(
  home: string,
  request: LocalPreparationRequest,
  allocation: LocalAllocation | undefined,
): { records: string; target: Destination } {
  const key = digestOf(...ownerOf(request), allocation?.setupId ?? request.setupId);
  const name = trellaneCopyPrefix(allocation?.url ?? request.website.url) + key.slice(0, 12);
  return {
    records: join(request.root, 'local-provision', key),
    target: allocation?.site ?? {
      name,
      domain: `${name}.local`,
      path: join(home, 'Local Sites', name),
    },
  };
}

/** Makes sure that the website has its allocation, and that it names the site which is used again. */
export async function reserve(
  request: LocalPreparationRequest,
  held: LocalAllocation | undefined,
  leave: Leave,
  site?: Destination,
): Promise<LocalAllocation> {
  if (held && (!site || held.site)) return held;
  await checkLeave(leave);
  const file = allocationFile(request);
  await ownFolder(dirname(file), 'The Local allocation folder is linked.');
  const allocation: LocalAllocation = {
    owner: [...ownerOf(request)],
    setupId: held?.setupId ?? request.setupId,
    url: held?.url ?? request.website.url,
    ...(site && { site }),
  };
  const text = JSON.stringify(allocation);
  if (held) await atomicFile(file, text);
  else
    await newFile(file, text).catch(async (error) => {
      if (!hasCode(error, 'EEXIST')) throw error;
      if (JSON.stringify(await savedAllocation(request)) !== text)
        throw new LocalPreparationError(
          'Another setup already reserved this website’s Local site. Retry local-status to reuse it; no second site was created.',
        );
    });
  return allocation;
}
