import { useContext, useEffect, useEffectEvent, useRef } from 'react';
import type { Hosting } from '../../shared/cloud/index.ts';
import { openHostingSetupChat } from '../setup-chats/index.ts';
import { SetupPanelContext, usePerson, useWindowStore, useWorkspace } from '../window/index.ts';

/** Opens the conversation that helps with a hosting, once for each that is being connected. */
export function useHostingHelp(
  hosting: Hosting | undefined,
  onChat: (step: 'hosting', chatId: string) => void,
) {
  const person = usePerson();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const panel = useContext(SetupPanelContext);
  const helped = useRef<string>(undefined);
  const open = useEffectEvent(async () => {
    if (!hosting || helped.current === hosting.id) return;
    helped.current = hosting.id;
    const asked = { userId: person.id, orgId, hosting, chats: data.chats };
    const chatId = await openHostingSetupChat(asked).catch(() => undefined);
    if (!chatId) {
      helped.current = undefined;
      return;
    }
    await store.refresh();
    onChat('hosting', chatId);
  });
  const needsHelp = panel ? hosting?.id : undefined;
  // biome-ignore lint/correctness/useExhaustiveDependencies: what has failed is tried again with the next news
  useEffect(() => {
    if (needsHelp) open();
  }, [needsHelp, data]);
}
