// @vitest-environment jsdom
import { act, type ReactElement } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { ListedAction, WorkflowTask } from '../../shared/cloud/index.ts';
import { LiveSentence, LiveWork } from './live-work.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
vi.mock('../window/index.ts', () => ({
  useWorkspace: () => ({ data: { sites: [{ id: 's', name: 'Harbor Bakery' }] } }),
}));

type Case = [string, Partial<Task>, Partial<Live>, string];
type Task = Pick<ListedAction, 'status' | 'site_id' | 'phase' | 'error'>;
type Live = NonNullable<ListedAction['live']>;

test.each<Case>([
  ['before its check', { phase: 'qa' }, {}, 'It has not passed its checks yet.'],
  ['after a failed check', {}, {}, 'This work did not pass its checks on Harbor Bakery.'],
  ['tried, and not published yet', { site_id: 'live' }, { isVerified: true }, 'passed its checks'],
  ['unseen', {}, { state: 'nothing', files: 'unknown' }, 'it may be live on Harbor Bakery'],
  ['deployed', {}, { state: 'nothing', files: 'all' }, 'on Harbor Bakery have this work'],
  ['cut off', {}, { state: 'part', files: 'all' }, 'stopped before it was finished'],
  [
    'cut off and down',
    {},
    { state: 'part', failureThen: 500 },
    'visitors of the website got error 500',
  ],
  ['declined', { status: 'declined' }, { files: 'all' }, 'still shows this declined work'],
  [
    'declined in new words',
    { status: 'declined' },
    { files: 'all', isVerified: true },
    'stays live on Harbor Bakery',
  ],
  ['taken off', { status: 'declined' }, { files: 'nothing' }, 'have nothing of this work'],
])('what is live of work is said as it is: %s', async (_, fields, found, says) => {
  const live: Live = { state: 'all', siteId: 's', at: '2026-12-25T08:00:00Z', ...found };
  const task: Task = {
    status: 'in_progress',
    site_id: 's',
    phase: 'execute',
    error: 'It stopped.',
    ...fields,
  };
  await expectShown(<LiveSentence task={task} live={live} />, says);
});

test('a website that nobody could look at is named, too', async () => {
  const live: Live = { state: 'nothing', siteId: '', at: '2026-12-25T08:00:00Z', unseen: ['s'] };
  const task: Partial<WorkflowTask> = { status: 'backlog', live };
  await expectShown(
    <LiveWork task={task as WorkflowTask} />,
    'Harbor Bakery could not be looked at',
  );
});

test('a staging website that still shows declined work is named once', async () => {
  const live: Live = { state: 'all', siteId: 's', at: '2026-12-25T08:00:00Z' };
  const delivery = { mode: 'staging', stage: 'production', triedOn: 's' } as const;
  const task: Partial<WorkflowTask> = { status: 'declined', site_id: 'live', live, delivery };
  await expectShown(<LiveWork task={task as WorkflowTask} />, /^(?!.*shows.*shows).*shows/);
});

async function expectShown(element: ReactElement, says: string | RegExp) {
  const root = createRoot(document.body);
  await act(async () => root.render(element));
  expect(document.body.textContent).toMatch(says);
  await act(() => root.unmount());
}
