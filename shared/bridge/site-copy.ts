import { z } from 'zod';
import type { CopyLink } from '../cloud/index.ts';

export const siteCopyRequest = z.strictObject({
  orgId: z.uuid(),
  siteId: z.uuid(),
  action: z.enum([
    'status',
    'start',
    'resume',
    'pause',
    'refresh',
    'show-backup',
    'prepare-local',
    'install-local',
    'open-local',
  ]),
});
export type SiteCopyRequest = z.infer<typeof siteCopyRequest>;

/** The backup that an Action names. */
export const wayBackRequest = z.strictObject({
  /** Of the website that it was made of. */
  siteId: z.string(),
  folder: z.string().max(4000),
  /** Of the computer that has made it. */
  deviceId: z.string().optional(),
  /** Opens its folder, where it is here. */
  show: z.boolean().optional(),
});
export type WayBackRequest = z.infer<typeof wayBackRequest>;

/** A website’s copy and backup on this computer. */
export interface SiteCopyView {
  source: { url: string; environment: string; localFirst: boolean };
  job: {
    state: 'running' | 'complete' | 'interrupted' | 'cancelled';
    phase: string;
    filesCopied: number;
    bytesCopied: number;
    expectedFiles: number | null;
    expectedBytes: number | null;
    checked?: number;
  } | null;
  /** While the service still reads the website. */
  export: {
    state: string;
    phase?: string | undefined;
    filesCopied: number;
    bytesCopied: number;
    expectedFiles?: number | undefined;
    fileBytes?: number | undefined;
  } | null;
  runtime: 'available' | 'unavailable';
  /** The programs that prove a backup are being fetched. */
  tools?: { bytes: number; total: number };
  /** Why an interrupted copy could not go on. */
  fault?: string;
  saved?: {
    capturedAt: string;
    workingDirectory: string;
    backupDirectory: string;
    /** Nothing is in it of what these lead to. */
    links: readonly CopyLink[];
    /** What else it lacks, in sentences. */
    gaps: readonly string[];
  };
  /** The copy as a website on this computer, where the website's route begins with one. */
  local?: { state: 'available' | 'missing' | 'starting' | 'ready' | 'failed'; url?: string };
  localReady: boolean;
  ready: boolean;
}
