// @vitest-environment jsdom
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { HAND_OFF, type SavedMessage } from '../../../shared/cloud/index.ts';
import { TooltipProvider } from '../../kit/index.ts';
import { ConversationActions } from '../conversation-context.ts';
import { savedThread } from '../saved-thread.ts';
import type { AssistantMessage } from '../thread/messages.ts';
import { AssistantMessageView } from './assistant-message.tsx';

// React warns about updates in act unless the environment declares that it supports it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

/**
 * The plain finished reply that the tests spread and override, so that each case names just what
 * differs.
 */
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
/**
 * Takes the saved record through savedThread, so a test covers the conversion as well as the view.
 * The element isn't attached to the document; clicks still work because React listens on the
 * root's own container.
 */
async function shown(saved: SavedMessage, openDocument = () => {}) {
  const place = document.createElement('div');
  const root = createRoot(place);
  const [message] = savedThread('o', 'c', [saved]) as AssistantMessage[];
  // With these values Continue work is neither hidden nor disabled by the conversation, so its
  // absence in a test comes from the message itself.
  const actions = { canSend: true, isRunning: false, send() {}, openDocument };
  await act(() =>
    root.render(
      <TooltipProvider>
        <ConversationActions value={actions}>
          <AssistantMessageView message={message as AssistantMessage} isLast reply={undefined} />
        </ConversationActions>
      </TooltipProvider>,
    ),
  );
  return { place, root };
}

const handedOn = { ...reply, content: `${HAND_OFF}\n\n${reply.content}` };

test('below a reply stands what later conversations are told from now on, and a press shows it', async () => {
  const written = { siteId: 's', paths: ['trellane.md', 'skills/menu/SKILL.md'] };
  const memory = '/Users/robin/user/system-memory.md';
  // Two steps, one written for site 's' and one with no site, which holds the memory file.
  const steps = [written, { siteId: null, paths: [memory] }].map((documents, at) => ({
    ...{ id: String(at), name: 'Save', state: 'complete' as const },
    written: documents,
  }));
  const openDocument = vi.fn();
  const { place, root } = await shown({ ...reply, tool_activity: steps }, openDocument);
  expect(place.textContent).toContain(memory);
  expect(place.textContent).toContain('skills/menu/SKILL.md');
  const buttons = [...place.querySelectorAll('button')];
  // A missing button is skipped silently here; the expectation on openDocument then fails.
  buttons.find(({ textContent }) => textContent === 'trellane.md')?.click();
  expect(openDocument).toHaveBeenCalledWith('s', 'trellane.md');
  await act(() => root.unmount());
});

test('what is written in General says that it holds there alone, and what is remembered for a person holds everywhere', async () => {
  // A path with backslashes, so that the memory file has to be recognised in the Windows form too.
  const memory = 'C:\\Users\\robin\\user\\system-memory.md';
  const written = { siteId: null, paths: ['house-rules.md', memory] };
  const step = { id: '1', name: 'Save', state: 'complete' as const, written };
  const { place, root } = await shown({ ...reply, tool_activity: [step] });
  const notes = [...place.querySelectorAll('section')].map(({ textContent }) => textContent);
  // One step yields two notes, and the memory comes first although it is listed second. Heading
  // and path touch because textContent puts nothing between elements.
  expect(notes).toEqual([
    `Changed for all later conversations:${memory}`,
    'Changed for later conversations in General, not for those of websites:house-rules.md',
  ]);
  await act(() => root.unmount());
});

// Each row gives the name, the saved message, whether Continue work is offered, and the words that
// tell the source. The older hand-off has a source without a title, so it gets the general
// sentence.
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
    const { place, root } = await shown(saved);
    // The message is drawn as the last one in every row, so what hides the button for the
    // hand-offs is their source.
    expect(place.textContent?.includes('Continue work')).toBe(goesOn);
    expect(place.textContent).toContain(source);
    // The marker that opens the saved content is not meant for the person's eyes.
    expect(place.textContent).not.toContain(HAND_OFF);
    await act(() => root.unmount());
  },
);
