import { z } from 'zod';
import type { CopyLink } from '../cloud/index.ts';
import { providerId } from '../runs/index.ts';

export const siteCloneRequest = z.strictObject({
  orgId: z.uuid(),
  siteId: z.uuid(),
  action: z.enum(['status', 'start', 'resume', 'stop', 'choose-folder']),
  /** Reads the website’s source and the saved copy anew. */
  fresh: z.boolean().optional(),
  selection: z
    .strictObject({
      provider: providerId,
      model: z.string().regex(/^[\w.-]{1,128}$/),
      effort: z.string().max(20).optional(),
    })
    .optional(),
});
export type SiteCloneRequest = z.infer<typeof siteCloneRequest>;

/** How much of the files, or of the database, is on this computer. */
export interface CloneTrack {
  state: 'pending' | 'preparing' | 'transferring' | 'received' | 'verified';
  receivedBytes: number;
  expectedBytes: number | null;
  secondsRemaining: number | null;
}

/** How far an AI has come with copying a website to this computer. */
export interface SiteCloneView {
  operationId: string | null;
  /** The conversation in which the AI works. */
  chatId: string | null;
  state:
    | 'starting'
    | 'waiting'
    | 'working'
    | 'verifying'
    | 'verified'
    | 'blocked'
    | 'stopped'
    | 'failed'
    | 'attention';
  /** The conversation is being answered. */
  running: boolean;
  website: { url: string; environment: string; localFirst: boolean };
  files: CloneTrack & { receivedFiles: number; expectedFiles: number | null };
  database: CloneTrack;
  /** While the copy is checked. */
  check?: CloneTrack;
  /** The website’s server is making an archive. */
  preparing: boolean;
  verification: 'idle' | 'running' | 'passed' | 'failed';
  /** The copy as a website on this computer, where the website’s route begins with one. */
  local?: { state: 'starting' | 'ready' | 'failed' | 'missing' };
  problem?: { category: string; message: string };
  /** What the proven copy lacks. */
  links: readonly CopyLink[];
  /** What else it lacks, in sentences. */
  gaps: readonly string[];
  ready: boolean;
  /** With the reason for which the one that was chosen is not used. */
  folder?: { path: string; local: boolean; pending: boolean; refusal?: string | undefined };
}
