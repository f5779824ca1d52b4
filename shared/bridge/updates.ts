import { z } from 'zod';

export const updateRequest = z.discriminatedUnion('action', [
  z.strictObject({
    action: z.enum(['status', 'check', 'download', 'install', 'open-download', 'refresh']),
  }),
  z.strictObject({
    action: z.literal('set-channel'),
    channel: z.enum(['team', 'clients', 'stable']).nullable(),
  }),
  z.strictObject({ action: z.literal('set-auto-install'), enabled: z.boolean() }),
]);
export type UpdateRequest = z.infer<typeof updateRequest>;

type UpdateStatus =
  | 'idle'
  | 'disabled'
  | 'checking'
  | 'available'
  | 'downloading'
  | 'verifying'
  | 'ready'
  | 'manual'
  | 'error';

/** Where the app's own update stands; optional fields are absent when they do not apply. */
export interface UpdateState {
  status: UpdateStatus;
  appVersion: string;
  channel: 'team' | 'stable';
  accountRing: 'team' | 'clients' | 'stable';
  override: null;
  autoInstall: boolean;
  note?: string;
  version?: string;
  notes?: string;
  progress?: number;
  downloadUrl?: string;
  error?: string;
  prepared?: boolean;
  /** The version that the next quit installs. */
  installsOnQuit?: string;
  lastCheckedAt?: string;
}
