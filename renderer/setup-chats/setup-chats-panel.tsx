/*
 * Draws the conversations of the setup's steps as a folding list, through a portal into a panel
 * that lies elsewhere in the page. The steps inside get the means to report their conversations
 * only where there is such a panel; without it they show them in place. The list keeps no state of
 * its own: what is selected or folded comes in with the chats, and a click goes back through show
 * or fold.
 */
import { ChevronDown, ChevronRight } from 'lucide-react';
import { type ReactNode, useContext, useId } from 'react';
import { createPortal } from 'react-dom';
import { useT } from '../language/index.ts';
import { SetupPanelContext, useWorkspace } from '../window/index.ts';
import { EmbeddedConversation } from './onboarding-conversation.tsx';
import { StepChatContext } from './step-chats.ts';
import type { useSetupChats } from './use-setup-chats.ts';

type Chats = ReturnType<typeof useSetupChats>;

/** Lists the conversations of the steps inside it beside the page, where that has a panel for them. */
export function SetupChats({ chats, children }: { chats: Chats; children: ReactNode }) {
  // A panel can exist before its target does. The steps then report their conversations already,
  // but the list is drawn only once there is an element to hold it.
  const panel = useContext(SetupPanelContext);
  return (
    <StepChatContext value={panel ? chats.stepChats : undefined}>
      {children}
      {panel?.target &&
        createPortal(
          <SetupChatsPanel {...chats} isFolded={chats.isFolded || panel.isBrief} />,
          panel.target,
        )}
    </StepChatContext>
  );
}

type SetupChatsPanelProps = Pick<Chats, 'listed' | 'selected' | 'isFolded' | 'show' | 'fold'>;

/** The conversations of the setup's steps, one of them open; folded, it works on out of sight. */
function SetupChatsPanel({ listed, selected, isFolded, show, fold }: SetupChatsPanelProps) {
  const t = useT();
  const { data } = useWorkspace();
  // Prefix of the buttons' ids, by which each section is labelled by its own button.
  const own = useId();
  if (!listed.length) return <p className="p-4 text-muted">{t('onboarding.SetupChatsEmpty')}</p>;
  return (
    <ul aria-label={t('onboarding.SetupChatsList')} className="flex h-full flex-col">
      {listed.map(({ step, chatId }) => {
        // Selected and open are two things: the selected conversation stays mounted in a hidden
        // section while folded, whereas one that is no longer selected is unmounted.
        const isSelected = chatId === selected;
        const isOpen = isSelected && !isFolded;
        const label = t(`onboarding.${step}_label`);
        // Undefined for a conversation that the workspace doesn't list; the button then simply has
        // no tooltip.
        const title = data.chats.find(({ id }) => id === chatId)?.title;
        const Icon = isOpen ? ChevronDown : ChevronRight;
        return (
          <li key={chatId} className={isOpen ? 'flex min-h-0 flex-1 flex-col' : ''}>
            <button
              type="button"
              id={`${own}${chatId}`}
              aria-expanded={isOpen}
              title={title === label ? undefined : title}
              className="flex h-9 w-full items-center gap-2 px-4 text-strong hover:bg-hover"
              onClick={() => (isOpen ? fold(chatId) : show(chatId))}
            >
              <Icon className="size-4 text-muted" />
              {label}
            </button>
            <section
              aria-labelledby={`${own}${chatId}`}
              hidden={!isOpen}
              className="min-h-0 flex-1"
            >
              {isSelected && <EmbeddedConversation key={chatId} chatId={chatId} fills />}
            </section>
          </li>
        );
      })}
    </ul>
  );
}
