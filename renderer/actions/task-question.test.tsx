// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { WorkflowTask } from '../../shared/cloud/index.ts';
import { TaskDetails } from './task-details.tsx';
import { TaskQuestion } from './task-question.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });
vi.mock('../window/index.ts', () => ({
  usePerson: () => ({ id: 'robin' }),
  useDraft: () => ({ fields: { answer: 'Not that' } }),
}));
let tellSight = (_: boolean) => {};
vi.mock('../chat/index.tsx', () => ({
  permissionSentence: () => '',
  PermissionToRead: ({ onSight }: { onSight: typeof tellSight }) => {
    tellSight = onSight;
    return null;
  },
}));

const others = 'Soup\u{E0050}';
const order = { title: others, details: '', acceptance: others, risks: others, priority: 'low' };
const task = { ...order, status: 'waiting_for_user', revision: 1 } as WorkflowTask;
const nothing = { onEdit() {}, onSave() {}, onDiscard() {}, onApply() {}, draft: undefined };

async function shown(element: React.ReactElement) {
  const place = document.createElement('div');
  await act(async () => createRoot(place).render(element));
  return place;
}
const asking = (question: object) =>
  shown(
    <TaskQuestion
      {...{ orgId: '', disabled: false, onAnswer: async () => true }}
      task={{ ...task, question } as WorkflowTask}
    />,
  );

test('whoever answers an Action or takes a proposal for it sees all of their words', async () => {
  expect((await asking({ text: others })).textContent).toContain('Soup⟨U+E0050⟩');
  const proposal = { ...order, priority: 'low', revision: 1 } as const;
  const { textContent } = await shown(
    <TaskDetails
      task={{ ...task, title: '', acceptance: '', risks: '' }}
      isLocked
      {...nothing}
      proposal={proposal}
    />,
  );
  expect(textContent?.match(/Soup⟨U\+E0050⟩/g)).toHaveLength(3);
});

test('what another computer wants to do is answered once it was read to its end', async () => {
  const permission = {
    provider: 'Claude',
    kind: 'command',
    subject: [{ name: 'command', text: 'ls' }],
  };
  const answering = async (userId: string) => {
    const place = await asking({ text: '', permission, asker: { userId, name: '', deviceId: '' } });
    return place.querySelector<HTMLButtonElement>('button[type=submit]');
  };
  expect((await answering('robin'))?.disabled).toBe(false);
  const button = await answering('clara');
  expect(button?.disabled).toBe(true);
  await act(async () => tellSight(true));
  expect(button?.disabled).toBe(false);
});
