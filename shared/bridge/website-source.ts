import { z } from 'zod';

const place = { orgId: z.uuid(), siteId: z.uuid() };

/** What the window asks of the copy of a website's own repository on this computer. */
export const websiteSourceRequest = z.discriminatedUnion('action', [
  z.strictObject({ action: z.literal('status'), ...place }),
  z.strictObject({ action: z.literal('tree'), ...place }),
  z.strictObject({ action: z.literal('reveal'), ...place }),
  z.strictObject({
    action: z.literal('get'),
    ...place,
    address: z.string().max(500).optional(),
    /** A copy that is behind makes way for the newest version. */
    update: z.boolean().optional(),
  }),
  z.strictObject({ action: z.literal('file'), ...place, path: z.string().min(1).max(1024) }),
  z.strictObject({ action: z.literal('search'), ...place, query: z.string().max(200) }),
]);

export type WebsiteSourceStatus = { repository: string; branch: string | null } & (
  | { bound: false; problem?: string }
  | {
      bound: true;
      path: string;
      revision: string;
      /** Of the website's branch in the cloud, where that is known. */
      latest: string | null;
      upToDate: boolean | null;
      history: 'full' | 'latest-only';
      /** Why the repository can't be read any more. */
      problem?: string;
      localChanges?: number;
      missingFiles?: number;
    }
);

export interface SourceTree {
  repository: string;
  branch: string;
  revision: string;
  path?: string;
  files: { path: string; sha: string; size: number }[];
  truncated: boolean;
}
export interface SourceFile {
  path: string;
  revision: string;
  content: string;
}
export interface SourceSearch {
  paths?: string[];
  matches?: { path: string; excerpt: string }[];
  incomplete: boolean;
}
