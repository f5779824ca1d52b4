import { expect, test } from 'vitest';
import { AgentReads } from './agent-reads.ts';

test.each<[string, (reads: AgentReads) => unknown, boolean, boolean]>([
  ['nothing', () => {}, true, true],
  ['a snapshot', (reads) => reads.snapshotStarted(), true, false],
  ['a navigation', (reads) => reads.cancel(), false, false],
  ['a newer request', (reads) => reads.begin(), false, false],
])('a ticket after %s', (_, happens, open, mayPublish) => {
  const reads = new AgentReads();
  const ticket = reads.begin();
  happens(reads);
  expect([ticket.open, ticket.mayPublish]).toEqual([open, mayPublish]);
});
