import { mkdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { z } from 'zod';
import { hashOf } from '../../../shared/hash.ts';
import { atomicFile } from '../../base/files/index.ts';

// One folder tree holds everything that the AI tools work in. Every name that stands for ids is the digest
// of their JSON text; the order of the keys is part of the name, so that a folder is found again.

export const keyOf = (ids: unknown) => hashOf(JSON.stringify(ids));

/** Whose folder it is; `siteId` is given where the folder belongs to a website and not to a conversation. */
export interface FolderIdentity {
  userId: string;
  orgId: string;
  siteId?: string;
  chatId: string;
}
export interface WebsiteIdentity {
  userId: string;
  orgId: string;
  siteId: string;
}

/** Whose folder an update on request works in: always the same one, so that each gets further. */
export const updateIdentity = ({ userId, orgId, siteId }: WebsiteIdentity) => ({
  userId,
  orgId,
  siteId,
  chatId: siteId,
});

/** The folder of a website itself, in which its terminals work. */
export const websiteFolder = (root: string, { userId, orgId, siteId }: WebsiteIdentity) =>
  join(root, 'websites', keyOf({ userId, orgId, siteId }));

/** The working folders of a website that do not belong to one of its conversations. */
export const websiteFolders = (root: string, { userId, orgId, siteId }: WebsiteIdentity) => [
  websiteFolder(root, { userId, orgId, siteId }),
  join(root, 'conversations', keyOf(updateIdentity({ userId, orgId, siteId }))),
];

export const fallbackKey = ({ userId, orgId, chatId }: FolderIdentity, siteId: string | null) =>
  keyOf(['conversation-fallback', userId, orgId, chatId, siteId]);

export const privateFolder = (path: string) => mkdir(path, { recursive: true, mode: 0o700 });

const contextStatus = z.object({ pending: z.boolean(), deferred: z.boolean() });
export type ContextStatus = z.infer<typeof contextStatus>;

const statusFile = (root: string, { userId, orgId, siteId }: WebsiteIdentity) =>
  join(root, 'context-status', `${keyOf([userId, orgId, siteId])}.json`);

/** Whether a website's context could be prepared the last time, and whether the person chose Later. */
export async function contextAvailability(
  root: string,
  website: WebsiteIdentity,
): Promise<ContextStatus> {
  try {
    return contextStatus.parse(JSON.parse(await readFile(statusFile(root, website), 'utf8')));
  } catch {
    return { pending: false, deferred: false };
  }
}

/** Without a word on Later, an earlier one stays for as long as the context is pending. */
export async function recordContextAvailability(
  root: string,
  website: WebsiteIdentity,
  pending: boolean,
  deferred?: boolean,
): Promise<ContextStatus> {
  const previous = await contextAvailability(root, website);
  const status = { pending, deferred: pending && (deferred ?? previous.deferred) };
  await privateFolder(join(root, 'context-status'));
  await atomicFile(statusFile(root, website), JSON.stringify(status));
  return status;
}
