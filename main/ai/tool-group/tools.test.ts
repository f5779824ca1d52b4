import { expect, test } from 'vitest';
import { combineTools, isRefusal, type ToolGroup } from './index.ts';

const group = (answer: string, ...names: string[]): ToolGroup => ({
  definitions: names.map((name) => ({ name, description: answer, inputSchema: {} })),
  call: async (name) => `${answer} ${name}`,
});

test('joined groups keep their order, and the first that knows a name answers', async () => {
  const joined = combineTools(group('first', 'b', 'a'), group('second', 'a', 'c'));
  expect(joined.definitions.map(({ name }) => name)).toEqual(['b', 'a', 'a', 'c']);
  expect(await joined.call('a', {})).toBe('first a');
  expect(await joined.call('c', {})).toBe('second c');
  await expect(combineTools().call('a', {})).rejects.toThrow('Unknown tool.');
});

test('the error key makes a refusal, not its value', () => {
  expect([{ error: '' }, { error: null, more: 1 }].every(isRefusal)).toBe(true);
  expect([{ ok: 1 }, 'error', null, ['error']].some(isRefusal)).toBe(false);
});
