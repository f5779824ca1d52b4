// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { WorkerQuestion } from '../worker-question.tsx';
import { QuestionCard } from './question-card.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * The escaped character can't be seen when drawn as it is, so a person could agree to text without
 * noticing it.
 */
const question = { text: 'Shop?\u{E0050}', answers: ['Yes\u{E0050}', 'No'] };
/**
 * Starts like the harmless answer, but 5000 no-break spaces push its last words out of sight.
 */
const beyondSight = `No${'\u{A0}'.repeat(5000)}Print it`;
/**
 * Only the worker's question gets this third answer.
 */
const asked = {
  ...question,
  answers: [...question.answers, beyondSight],
  person: 'Clara',
  isOwn: false,
};

test.each([
  ['a reply', <QuestionCard key="" question={question} reply={undefined} />],
  [
    'a worker',
    <WorkerQuestion key="" question={asked} isAnswered={false} canAnswer onAnswer={() => {}} />,
  ],
])('whoever says by a click what %s offers sees all of it', async (_, shown) => {
  const place = document.createElement('div');
  await act(async () => createRoot(place).render(shown));
  expect(place.textContent).toContain('Shop?⟨U+E0050⟩');
  const answers = [...place.querySelectorAll('button')].map(({ textContent }) => textContent);
  // Both cards must end with the same two buttons: the hidden character is spelled out, and the
  // answer with the long gap isn't offered as a button.
  expect(answers).toEqual(['Yes⟨U+E0050⟩', 'No']);
});
