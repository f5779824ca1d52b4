import { z } from 'zod';

const time = z
  .string()
  .regex(/^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d(\.\d{3})?Z$/)
  .refine((text) => !Number.isNaN(Date.parse(text)));
const code = z.enum(['app-started', 'connection-failed', 'request-failed', 'update-failed']);
const event = z.object({ at: time, code });
const snapshot = z.object({
  version: z.string().regex(/^\d{1,4}\.\d{1,4}\.\d{1,4}$/),
  platform: z.enum(['macos', 'windows', 'linux', 'browser']),
  collectedAt: time,
  events: z.unknown().optional(),
});

const MOST_EVENTS = 50;

type DiagnosticsCode = z.infer<typeof code>;
export interface SupportDiagnostics {
  schema: 1;
  version: string;
  platform: z.infer<typeof snapshot>['platform'];
  collectedAt: string;
  events: z.infer<typeof event>[];
}

/** Lets through the version, the platform, times and codes, and nothing else that a value may hold. */
export function sanitizeSupportDiagnostics(value: unknown): SupportDiagnostics {
  const { success, data } = snapshot.safeParse(value);
  if (!success) throw new Error('Diagnostics are unavailable.');
  const { version, platform, collectedAt } = data;
  const events = (Array.isArray(data.events) ? data.events.slice(-MOST_EVENTS) : []).flatMap(
    (item) => event.safeParse(item).data ?? [],
  );
  return { schema: 1, version, platform, collectedAt, events };
}

/** A small record in memory of what went wrong recently, which a person can attach to a support message. */
export function createSupportDiagnostics(
  version: string,
  platform: SupportDiagnostics['platform'],
) {
  const events: unknown[] = [];
  return {
    record(code: DiagnosticsCode, at = new Date().toISOString()) {
      if (!event.safeParse({ at, code }).success) return;
      events.push({ at, code });
      if (events.length > MOST_EVENTS) events.shift();
    },
    snapshot: () =>
      sanitizeSupportDiagnostics({
        version,
        platform,
        collectedAt: new Date().toISOString(),
        events,
      }),
  };
}
