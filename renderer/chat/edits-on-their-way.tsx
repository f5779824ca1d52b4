import { useEffect, useState } from 'react';
import { useT } from '../language/index.ts';

type EditsOnTheirWayProps = { orgId: string; chatId: string | undefined };

/** Says for as long as it is so that the cloud lacks what this conversation's agent has written. */
export function EditsOnTheirWay({ orgId, chatId }: EditsOnTheirWayProps) {
  const t = useT();
  const [late, setLate] = useState<string>();
  useEffect(() => {
    const bridge = window.trellane;
    if (!bridge?.runAttach || !chatId) return;
    const unsubscribe = bridge.onRunEvent((event) => {
      if (event.type === 'edits' && event.chatId === chatId && event.orgId === orgId)
        setLate(event.edits === 'on their way' ? chatId : undefined);
    });
    // Tells it again to a window that has missed it.
    bridge.runAttach({ orgId, chatId }).catch(() => {});
    return unsubscribe;
  }, [orgId, chatId]);
  if (!chatId || late !== chatId) return null;
  return (
    <p role="status" className="text-muted text-small">
      {t('chat.editsOnTheirWay')}
    </p>
  );
}
