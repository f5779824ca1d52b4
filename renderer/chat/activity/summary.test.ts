import { expect, test } from 'vitest';
import type { ToolStep } from '../../../shared/cloud/index.ts';
import {
  activitySummary,
  awaitedCommand,
  formatElapsed,
  formatTokens,
  problemsOf,
  replyQuestion,
  toolLabel,
} from './summary.ts';

const step = (fields: Partial<ToolStep>): ToolStep => ({
  id: crypto.randomUUID(),
  name: 'Bash',
  state: 'complete',
  ...fields,
});
const failed = (fields = {}) => step({ state: 'failed', ...fields });
const note = (message: string) => step({ progress: { kind: 'finding', message } });

test.each([
  [59_999, '59s'],
  [60_000, '1m 0s'],
  [3_600_000, '1h 0m 0s'],
  [-5, '0s'],
])('%s ms read %s', (elapsed, text) => {
  expect(formatElapsed(elapsed)).toBe(text);
});

test.each([
  [0, '0'],
  [999, '999'],
  [1000, '1k'],
  [1150, '1.1k'],
  [1250, '1.3k'],
  [999_949, '999.9k'],
  [999_950, '1M'],
  [-3, '0'],
])('%s tokens read %s', (count, text) => {
  expect(formatTokens(count)).toBe(text);
});

test('equal failures are one problem, and notes are none', () => {
  const steps = [failed(), note('a broken link'), failed(), failed({ website: 'Bakery' })];
  expect(problemsOf(steps).map(({ count }) => count)).toEqual([2, 1]);
  expect(activitySummary('completed', steps)).toBe('AI response ended · 2 problems recorded');
  expect(activitySummary('working', steps)).toBe('Found or changed: a broken link');
  expect(activitySummary('completed', [step({})])).toBe('AI response ended');
});

test('a command is awaited by name, until it has ended', () => {
  const name = 'Waiting for the website command to finish';
  const waiting = (state: ToolStep['state'], message: string) =>
    step({ name, state, progress: { kind: 'working', message } });
  expect(awaitedCommand([waiting('running', 'wp db export')])).toBe('wp db export');
  expect(awaitedCommand([waiting('complete', name)])).toBeUndefined();
  expect(activitySummary('working', [waiting('running', 'wp db export')])).toBe(
    `Working on: ${name}`,
  );
});

test.each([
  ['mcp__trellane__project_context', 'Read website connection'],
  ['commandExecution', 'Command'],
  ['trellane_fileRead_all', 'file Read all'],
])('the tool %s is called %s', (name, label) => {
  expect(toolLabel(name)).toBe(label);
});

test('only a question that can be answered counts, and the last of them', () => {
  const question = (text: string, ...answers: string[]) => step({ question: { text, answers } });
  const steps = [
    question('First?', 'a', 'b'),
    question('Last?', 'c', 'd'),
    question('One?', 'e'),
    question('Blank?', 'f', ' '),
  ];
  expect(replyQuestion(steps)?.text).toBe('Last?');
});
