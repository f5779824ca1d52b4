import { setTimeout as pause } from 'node:timers/promises';
import { inTurn } from '../../base/one-at-a-time.ts';
import type { Database } from '../../database/index.ts';
import type { Problem } from './on-server.ts';

export type KeyOutcome = { state: 'verified' | 'checking' } | Omit<Problem, 'reaches'>;

/** Whoever may check a login may have the website alone, and then reads no other folder's name. */
export const told = ({ reaches: _, ...outcome }: KeyOutcome & { reaches?: string }): KeyOutcome =>
  outcome;

/** One look at a website's login after the other. */
export const inItsTurn = (
  database: Database,
  siteId: string,
  look: () => Promise<KeyOutcome>,
): Promise<KeyOutcome> =>
  inTurn(database, `login of website ${siteId}`, async () => told(await look()));

/** In the time that a request has. */
const PATIENCE = 15_000;

/** What takes longer than a request may is answered as "checking", and goes on. */
export function soon(work: Promise<KeyOutcome>): Promise<KeyOutcome> {
  // Whoever waits is told; there may be nobody left.
  work.catch(() => {});
  return Promise.race([work, pause(PATIENCE, { state: 'checking' } as const, { ref: false })]);
}
