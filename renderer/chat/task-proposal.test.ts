import { expect, test } from 'vitest';
import type { WorkflowTask } from '../../shared/cloud/index.ts';
import { proposalApplied, taskDiscussionProse, taskProposal } from './task-proposal.ts';

const fields = { title: 'New', details: 'd', priority: 'low', acceptance: '', risks: '' } as const;
const good = { ...fields, revision: 3 };
const block = (value: unknown, opening = '```task-json') =>
  `${opening}\n${JSON.stringify(value, null, 2)}\n\`\`\``;

test.each([
  ['alone', block(good), good],
  ['with prose around it', `First.\n${block(good)}\nLast.`, good],
  ['after Windows line ends', block(good, '```task-json \t').replaceAll('\n', '\r\n'), good],
  ['twice', `${block(good)}\n${block(good)}`, undefined],
  ['without an end', block(good).slice(0, -3), undefined],
  ['of another kind', block(good, '```task-json5'), undefined],
  ['with a seventh field', block({ ...good, status: 'queued' }), undefined],
  ['with a field missing', block(fields), undefined],
  ['with a title of blanks', block({ ...good, title: ' ' }), undefined],
  ['with a broken revision', block({ ...good, revision: 1.5 }), undefined],
])('a proposal %s', (_, text, found) => {
  expect(taskProposal(text)).toEqual(found);
});

test('people read the prose around the blocks', () => {
  expect(taskDiscussionProse(`a\n${block(good)}\nb\n\`\`\`js\nc\n\`\`\``)).toBe(
    'a\nb\n```js\nc\n```',
  );
  expect(taskDiscussionProse('a\n```task-json\nb')).toBe('a');
});

test('a proposal counts as applied once the Action has it, or its history says so', () => {
  const task = { ...fields, revision: 4 } as WorkflowTask;
  expect(proposalApplied(task, good)).toBe(true);
  expect(proposalApplied({ ...task, revision: 3 }, good)).toBe(false);
  const changed = { ...task, details: 'later' };
  expect(proposalApplied(changed, good)).toBe(false);
  const discussion = { messages: [{ role: 'assistant' as const, content: block(good) }] };
  expect(proposalApplied({ ...changed, discussion }, good)).toBe(true);
});
