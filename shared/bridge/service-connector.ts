import { z } from 'zod';

/** What the window and agents ask of the person's own connection to an outside service on this computer. */
export const serviceConnectorRequest = z.strictObject({
  orgId: z.uuid(),
  provider: z.enum(['figma', 'hotjar']),
  action: z.enum(['status', 'connect', 'disconnect', 'tools', 'read']),
  /** What to read with. */
  tool: z.string().max(100).optional(),
  arguments: z.record(z.string(), z.unknown()).optional(),
});
export type ServiceConnectorRequest = z.infer<typeof serviceConnectorRequest>;

export interface ServiceConnectorStatus {
  provider: ServiceConnectorRequest['provider'];
  status: 'connected' | 'connecting' | 'reconnect' | 'disconnected' | 'unavailable';
  /** Why Figma is unavailable. */
  reason?: 'codex-missing' | 'codex-outdated' | 'codex-failed';
  message?: string;
  account?: string;
}
