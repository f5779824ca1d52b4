// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test } from 'vitest';
import { HAND_OFF, type SavedMessage } from '../../../shared/cloud/index.ts';
import { TooltipProvider } from '../../kit/index.ts';
import { savedThread } from '../saved-thread.ts';
import type { AssistantMessage } from '../thread/messages.ts';
import { AssistantMessageView } from './assistant-message.tsx';

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

const reply: SavedMessage = {
  id: 'm',
  role: 'assistant',
  content: 'Left to do: the menu.',
  provider: null,
  model: null,
  status: 'complete',
  images: [],
  tool_activity: [],
};
const handedOn = { ...reply, content: `${HAND_OFF}\n\n${reply.content}` };

test.each([
  ['a reply', reply, true, ''],
  ['an older hand-off', { ...handedOn, handed_on_from: {} }, false, 'in another conversation'],
  [
    'a hand-off',
    { ...handedOn, handed_on_from: { title: 'Lunch', website: 'Harbor Bakery' } },
    false,
    '“Lunch”, a conversation about Harbor Bakery',
  ],
])(
  '%s says whose words it is, and only a reply is gone on with',
  async (_, saved, goesOn, source) => {
    const place = document.createElement('div');
    const root = createRoot(place);
    const [message] = savedThread('o', 'c', [saved]) as AssistantMessage[];
    await act(() =>
      root.render(
        <TooltipProvider>
          <AssistantMessageView message={message as AssistantMessage} isLast reply={undefined} />
        </TooltipProvider>,
      ),
    );
    expect(place.textContent?.includes('Continue work')).toBe(goesOn);
    expect(place.textContent).toContain(source);
    expect(place.textContent).not.toContain(HAND_OFF);
    await act(() => root.unmount());
  },
);
