import { useContext, useEffect, useRef } from 'react';
import { useT } from '../language/index.ts';
import { OnboardingChatContext } from '../window/index.ts';
import { type SetupChatStep, useStepChats } from './step-chats.ts';

type OnboardingConversationProps = { chatId: string; step?: SetupChatStep };

/** A step's conversation with the person's AI: in the list beside the page where there is one, else in place. */
export function OnboardingConversation({ chatId, step }: OnboardingConversationProps) {
  const stepChats = useStepChats();
  const report = step && stepChats?.report;
  useEffect(() => {
    if (step) report?.(step, chatId);
  }, [report, step, chatId]);
  return report ? null : <EmbeddedConversation chatId={chatId} />;
}

/** Empty where no page can show a conversation. */
export function EmbeddedConversation({ chatId, fills }: { chatId: string; fills?: boolean }) {
  const t = useT();
  const attach = useContext(OnboardingChatContext);
  const place = useRef<HTMLElement>(null);

  useEffect(() => {
    if (place.current) return attach?.(chatId, place.current);
  }, [attach, chatId]);

  return (
    <section
      ref={place}
      aria-label={t('onboarding.OnboardingConversationSetupConversation')}
      className={
        fills
          ? 'h-full'
          : attach && 'h-160 max-h-[70vh] w-full overflow-hidden rounded-lg border border-line'
      }
    />
  );
}
