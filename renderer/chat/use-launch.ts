import { useEffect, useState } from 'react';
import { t } from '../language/index.ts';
import type { Conversation } from './conversation.ts';
import { forgetLaunch, launchEvent, queuedLaunch } from './launch/launch-queue.ts';

/**
 * Places the first message that another screen has left for this conversation, and sends it as soon as it can go. Once the
 * person has changed anything of it, it is theirs.
 */
export function useLaunch(orgId: string, conversation: Conversation, canSend: boolean) {
  const [signals, setSignals] = useState(0);
  useEffect(() => {
    const look = () => setSignals((count) => count + 1);
    window.addEventListener(launchEvent, look);
    return () => window.removeEventListener(launchEvent, look);
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a signal says that there may be one now
  useEffect(() => {
    const { chat, composer, thread } = conversation;
    const prompt = chat && queuedLaunch(orgId, chat.id);
    if (!chat || !prompt) return;
    const forget = () => forgetLaunch(orgId, chat.id);
    if (thread.getState().messages.length || !composer.prepare(prompt)) return forget();
    if (canSend && conversation.send()) return forget();
    if (canSend) composer.fail(t('chat.ChatPanelExplorationCouldNotStartYourMessage'));
    return composer.subscribe(() => {
      if (!composer.isUntouched) forget();
    });
  }, [orgId, conversation, canSend, signals]);
}
