import { existsSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

/** Completes after so many seconds, or once this file is there. */
export async function until(when: string): Promise<void> {
  if (!when.startsWith('/')) return wait(Number(when) * 1_000);
  while (!existsSync(when)) await wait(50);
}
