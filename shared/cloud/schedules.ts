import { z } from 'zod';
import { selection } from '../runs/index.ts';
import { id } from './request.ts';

export const CADENCES = ['once', 'daily', 'weekly', 'monthly', 'custom'] as const;
export const cadence = z.enum(CADENCES);
export type Cadence = z.infer<typeof cadence>;

/** Of a custom interval. */
export const intervalHours = z.int().min(1).max(8760);

/** A name that the computer knows, as "Europe/Kyiv". */
export const timeZone = z.string().max(100).refine(isTimeZone, 'Choose a time zone by its name.');

function isTimeZone(name: string) {
  try {
    return Boolean(new Intl.DateTimeFormat('en', { timeZone: name }));
  } catch {
    return false;
  }
}

/** Who carries out a website agent's work: the first whose computer is on. */
export const runnerPolicy = z.strictObject({
  runners: z.array(z.strictObject({ userId: z.string(), deviceId: id, selection })).max(50),
  excludedUserIds: z.array(z.string()).max(500),
});
export type RunnerPolicy = z.infer<typeof runnerPolicy>;
