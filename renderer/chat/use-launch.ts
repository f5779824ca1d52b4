import { useEffect, useRef, useState } from 'react';
import { t } from '../language/index.ts';
import type { Conversation } from './conversation.ts';
import { forgetLaunch, launchEvent, queuedLaunch } from './launch/launch-queue.ts';

/** Sends the first message that another screen has left for this conversation, as soon as it can go. */
export function useLaunch(orgId: string, conversation: Conversation, canSend: boolean) {
  const [signals, setSignals] = useState(0);
  const isHandled = useRef(false);
  useEffect(() => {
    const look = () => setSignals((count) => count + 1);
    window.addEventListener(launchEvent, look);
    return () => window.removeEventListener(launchEvent, look);
  }, []);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a signal says that there may be one now
  useEffect(() => {
    const chatId = conversation.chat?.id;
    const prompt = chatId && !isHandled.current && queuedLaunch(orgId, chatId);
    if (!chatId || !prompt) return;
    if (conversation.thread.getState().messages.length > 0) {
      isHandled.current = true;
      forgetLaunch(orgId, chatId);
      return;
    }
    conversation.composer.setText(prompt);
    if (!canSend) return;
    if (conversation.send()) {
      isHandled.current = true;
      forgetLaunch(orgId, chatId);
    } else conversation.composer.fail(t('chat.ChatPanelExplorationCouldNotStartYourMessage'));
  }, [orgId, conversation, canSend, signals]);
}
