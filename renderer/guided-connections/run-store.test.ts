// @vitest-environment jsdom
import { expect, test } from 'vitest';
import { RunStore } from './run-store.ts';

test('a failure is over once the hosting was connected later, and one that was read stays so after a reload', () => {
  const runs = new RunStore();
  runs.observe('failed', '2026-05-01T10:00:00.000Z');
  runs.observe('failed', '2026-05-01T10:00:00.000Z');
  expect([...runs.getState().overtaken]).toEqual([]);
  runs.observe('failed', '2026-05-01T10:05:00.000Z');
  runs.dismiss('read');
  const { overtaken, dismissed } = new RunStore().getState();
  expect([[...overtaken], [...dismissed]]).toEqual([['failed'], ['read']]);
});
