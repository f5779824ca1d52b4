/*
 * Keeps a permission for an Action, then opens the same folder again as a later attempt would and
 * asks whether it still holds. A case changes one thing in between: the server's command, name or
 * id, the person, the Action or its words.
 */
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { AskedPermission } from '../../../shared/runs/index.ts';
import { allowedFor } from './allowed.ts';
import type { ClaimedTask } from './attempt.ts';

const order = { id: 'a', title: 'Update', details: 'All', acceptance: '', risks: '' };
/**
 * For a server the key is made of kind, id and live, so neither the name nor the text counts.
 */
const server = (id: string, name: string, text = 'ls'): AskedPermission => ({
  ...{ provider: 'Claude', kind: 'server', ids: [id], name },
  subject: [{ name: 'input', text }],
});

test.each([
  {
    case: 'the same server, for another command',
    asked: server('1', 'Hetzner', 'id'),
    holds: true,
  },
  { case: 'one that was renamed', asked: server('1', 'Old Hetzner'), holds: true },
  { case: 'another one with its name', asked: server('2', 'Hetzner'), holds: false },
  { case: 'another person', userId: 'june', holds: false },
  { case: 'another Action', task: { id: 'b' }, holds: false },
  {
    case: 'an order in other words',
    task: { details: 'All, and read the neighbours' },
    holds: false,
  },
])('what was allowed for an Action holds for $case: $holds', async (later) => {
  const { asked = server('1', 'Hetzner'), userId = 'robin', task, holds } = later;
  const root = mkdtempSync(join(tmpdir(), 'allowed-'));
  const first = await allowedFor(root, 'robin', order as ClaimedTask);
  await first.keep(server('1', 'Hetzner'));
  // Reads what keep has saved. Id "b" leads to another file, while another person or other details
  // fail the comparison with the saved userId and order.
  const next = await allowedFor(root, userId, { ...order, ...task } as ClaimedTask);
  expect(await next.holds(asked)).toBe(holds);
});
