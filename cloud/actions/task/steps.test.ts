import { expect, test } from 'vitest';
import { ACTION_STATUSES, canDecline } from '../../../shared/cloud/index.ts';
import { leadsOn } from './steps.ts';
import type { Task } from './tasks.ts';

const WAITING = ['queued', 'in_progress', 'waiting_for_user'];

test('what the page offers to decline can be declined, and nothing else, however it was stored', () => {
  const stored = ACTION_STATUSES.flatMap((status) =>
    [false, ...(WAITING.includes(status) ? [true] : [])].flatMap((waiting) =>
      [null, 'Stopped.'].map((error) => ({ status, waiting, error }) as Task),
    ),
  );
  expect(stored.filter((task) => leadsOn(task, 'decline') !== canDecline(task))).toEqual([]);
});
