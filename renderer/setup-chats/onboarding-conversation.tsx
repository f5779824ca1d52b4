import { useContext, useEffect, useRef } from 'react';
import { useT } from '../language/index.ts';
import { OnboardingChatContext } from '../window/index.ts';

/** A step's conversation with the person's AI, shown in place. Empty where no page can show one. */
export function OnboardingConversation({ chatId }: { chatId: string }) {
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
      className="h-110 max-h-[70vh] w-full overflow-hidden rounded-lg border border-line"
    />
  );
}
