import { z } from 'zod';
import { id, request, time } from './request.ts';

// A copy is pulled by the desktop app, piece by piece, out of an export that the service makes once and keeps
// until it is released. Everything is counted and hashed, so that no piece is taken on trust.

/** Entries of one page. */
export const COPY_PAGE = 100;
/** Larger files come in chunks of this size, and as much fits into one answer. */
export const COPY_CHUNK = 1024 * 1024;
/** The base64 form of so much. */
const MOST_BASE64 = 4 * Math.ceil(COPY_CHUNK / 3);

export const MOST_COPY_FILES = 500_000;
export const MOST_COPY_FOLDERS = 100_000;

const count = z.number().int().min(0).max(Number.MAX_SAFE_INTEGER);
const digest = z.string().regex(/^[0-9a-f]{64}$/);

/** Of a file or folder inside the website. */
export const copyPath = z
  .string()
  .min(1)
  .max(4096)
  .refine(
    (path) =>
      !/[\\\0]/.test(path) && path.split('/').every((step) => !['', '.', '..'].includes(step)),
  );

/** Digests are taken over its JSON text, in this order of the keys. */
export const copyFile = z.strictObject({ path: copyPath, bytes: count, sha256: digest });
export type CopyFile = z.infer<typeof copyFile>;

/** A link for which a copy holds nothing. */
export const copyLink = z.object({
  path: copyPath,
  /** Where it leads on the website's server; empty where nobody can tell. */
  place: z.string().max(4096),
  /** To what the copy holds at another path. */
  isInside: z.boolean(),
});
export type CopyLink = z.infer<typeof copyLink>;

const boundSource = z.strictObject({
  /** Another one is another website to copy: its address, folder or access has changed. */
  binding: digest,
  environment: z.enum(['unclassified', 'production', 'staging']),
});
export const copySource = boundSource.extend({
  sourceId: id,
  /** The same website with the other mark, as live or without one: its copies are as good. */
  otherwise: boundSource.optional(),
  url: z.url(),
  localFirst: z.boolean(),
  /** Of the cloud's rules for its copies. Before there are any, 0, a person's copy does not count. */
  policyRevision: count,
});
export type CopySource = z.infer<typeof copySource>;

/** Where a website has what belongs to it. */
const copyPlaces = z.object({
  /** The website's own folder on its server. */
  folder: z.string().max(4096),
  /** What WordPress has outside of that folder, by the usual path at which a copy has it. */
  elsewhere: z.array(z.object({ path: copyPath, place: z.string().max(4096) })),
  /** What links lead to elsewhere in its account: a copy has it at the paths of these links. */
  linked: z.array(z.object({ path: copyPath, place: z.string().max(4096) })).optional(),
  /** Below that folder, and left out: other websites, with settings of their own. */
  others: z.array(z.string().max(4096)).optional(),
  /** What its settings need outside of that folder, of which a copy holds nothing. */
  beside: z.array(z.string().max(4096)).optional(),
});

/** What a copy tells of its website beside the files and the tables. */
export const copyNotes = z.object({
  links: z.array(copyLink).optional(),
  /** Null where WordPress could not say. */
  places: copyPlaces.nullish(),
  /** The website's own folder on its server, also where WordPress is down. */
  folder: z.string().max(4096).optional(),
  /** By which its visitors have it. */
  address: z.string().max(2048).optional(),
  /** The permissions of files and folders in the order of their lists, as in "644*120 600 644*3". */
  modes: z.object({ files: z.string(), folders: z.string() }).optional(),
  /**
   * What the website's account may not read, what is no file, and what not every computer can keep by its name, as beside one
   * that differs in capitals alone. Each “�” stands for what is no text. The copy holds nothing of all this.
   */
  unread: z.array(z.string()).optional(),
  /** How many files that are, as far as it is known. */
  unreadFiles: count.optional(),
  /** Functions and procedures of the database that its account may not read. */
  unreadRoutines: z.array(z.string()).optional(),
});
export type CopyNotes = z.infer<typeof copyNotes>;

/** What a finished export holds. */
export const copyManifest = z.object({
  schema: z.literal(1),
  jobId: id,
  binding: digest,
  capturedAt: time,
  files: count.min(1).max(MOST_COPY_FILES),
  fileBytes: count,
  pages: count.max(MOST_COPY_FILES / COPY_PAGE),
  fileDigest: digest,
  directories: count.max(MOST_COPY_FOLDERS),
  directoryPages: count.max(MOST_COPY_FOLDERS / COPY_PAGE),
  directoryDigest: digest,
  ...copyNotes.shape,
  database: z.object({ bytes: count.min(1), sha256: digest }),
  /** By the names that the website's server has for them; the export has to hold each. */
  tables: z.array(z.string().min(1).max(64)).optional(),
});
export type CopyManifest = z.infer<typeof copyManifest>;

/** What an export has to say that ended with the service itself. It can go on. */
export const EXPORT_CUT_OFF = 'Trellane was interrupted while it read the website.';

export const copyExport = z.object({
  identity: z.object({ jobId: id, binding: digest }),
  state: z.enum(['starting', 'running', 'interrupted', 'complete']),
  phase: z.enum(['copying-files', 'exporting-database', 'verifying-copy', 'complete']).optional(),
  filesCopied: count,
  bytesCopied: count,
  expectedFiles: count.optional(),
  fileBytes: count.optional(),
  databaseBytes: count.optional(),
  snapshot: copyManifest.optional(),
  /** Why an interrupted one has ended, in one sentence. */
  error: z.string().optional(),
});
export type CopyExport = z.infer<typeof copyExport>;

const base64 = z.string().max(MOST_BASE64);
const position = count.max(COPY_PAGE - 1);

export const copyFolderPage = z.array(copyPath).min(1).max(COPY_PAGE);
export const copyFilePage = z.array(copyFile).min(1).max(COPY_PAGE);
/** No items: the file at this place is too large, and comes in chunks. */
export const copyBatch = z.strictObject({
  items: z.array(z.strictObject({ index: position, data: base64 })).max(COPY_PAGE),
  next: count.max(COPY_PAGE),
});
export const copyChunk = z.strictObject({ offset: count, bytes: base64, total: count });
export const copyReleased = z.strictObject({ released: z.boolean() });

const page = count.max(MOST_COPY_FILES / COPY_PAGE - 1);
export const copyAction = z.discriminatedUnion('action', [
  /** Begins the export, or makes one anew that was interrupted. */
  z.strictObject({ action: z.literal('begin'), resume: z.boolean() }),
  z.strictObject({ action: z.literal('status') }),
  z.strictObject({ action: z.literal('directory-page'), page }),
  z.strictObject({ action: z.literal('page'), page }),
  z.strictObject({ action: z.literal('batch'), page, index: position }),
  z.strictObject({
    action: z.literal('chunk'),
    page,
    index: position,
    offset: count,
    database: z.boolean(),
  }),
  /** The copy is saved: the service need not keep the export any longer. */
  z.strictObject({ action: z.literal('release') }),
]);
export type CopyAction = z.infer<typeof copyAction>;

/** A website that was brought back from its backup, or was to be. */
const restore = z.object({
  /**
   * It is as the backup has it, or as it was before, which may have been closed already ("shut"). It is "closed" when only a
   * part of it is back.
   */
  state: z.enum(['running', 'puttingBack', 'back', 'before', 'shut', 'closed']),
  /** The conversation in which that was done. */
  chatId: id.nullable(),
  at: time,
  /** Nobody was told there that all of it is back. */
  isUntold: z.boolean(),
});
export type Restore = z.infer<typeof restore>;

/** A website that visitors don't get because it is brought back from its backup. */
const closedWebsite = z.object({
  id,
  /** That was cut off, and the website is put back as it was before. */
  isCutOff: z.boolean(),
  /** Which has failed so far, perhaps for want of room on its server's disk. */
  isStuck: z.boolean(),
  isDiskFull: z.boolean(),
});
export type ClosedWebsite = z.infer<typeof closedWebsite>;

const outsideLink = copyLink.pick({ path: true, place: true });

export const copyRequests = {
  /** The caller's own backups from before Actions that are still open, on whichever of their computers they lie. */
  waysBack: request('GET', '/api/copies/ways-back', {
    answer: z.object({
      backups: z.array(
        z.object({
          folder: z.string(),
          action: z.string(),
          /** It is done, and waits for a person's look. */
          isReviewed: z.boolean(),
        }),
      ),
    }),
  }),
  source: request('GET', '/api/workspaces/{org}/sites/{site}/copy/source', {
    answer: copySource,
  }),
  /** The caller makes the operation's id. What comes back depends on the action. */
  operate: request('POST', '/api/workspaces/{org}/sites/{site}/copy/{operation}', {
    body: z.strictObject({ binding: digest, request: copyAction }),
    answer: z.union([
      copyExport,
      copyBatch,
      copyChunk,
      copyReleased,
      copyFilePage,
      copyFolderPage,
      z.strictObject({}),
    ]),
  }),
  lastRestore: request('GET', '/api/workspaces/{org}/sites/{site}/restore', {
    answer: z.object({ last: restore.nullable() }),
  }),
  /** Those of the workspace that a restore keeps closed at this moment. */
  closedByRestore: request('GET', '/api/workspaces/{org}/closed-by-restore', {
    answer: z.object({ websites: z.array(closedWebsite) }),
  }),
  /** Opens a website whose restore was cut off, as it was before, where that has failed by itself. */
  putBack: request('POST', '/api/workspaces/{org}/sites/{site}/put-back', {}),
  /** Links that lead out of the website's account, or nowhere: those of its last backup, and those that were accepted. */
  links: request('GET', '/api/workspaces/{org}/sites/{site}/links', {
    answer: z.object({ links: z.array(outsideLink.extend({ isAccepted: z.boolean() })) }),
  }),
  /** From now on no backup is called incomplete for want of these. */
  acceptLinks: request('POST', '/api/workspaces/{org}/sites/{site}/links', {
    body: z.strictObject({ links: z.array(outsideLink).min(1) }),
  }),
};
