import { useState } from 'react';
import type { Hosting } from '../../shared/cloud/index.ts';
import { BusyText, Button, Failure } from '../kit/index.ts';
import { ownedCopy, useLocale } from '../language/index.ts';
import {
  OnboardingConversation,
  openHostingSetupChat,
  savedHostingSetupChat,
} from '../setup-chats/index.ts';
import { useOperation, usePerson, useWindowStore, useWorkspace } from '../window/index.ts';

type ConnectionChatProps = {
  hosting: Hosting;
  /** The person has come for the connection, and finds the conversation open that there is. */
  isWanted: boolean;
};

/** The conversation in which the person's AI helps to connect a hosting, or the way to open it. */
export function ConnectionChat({ hosting, isWanted }: ConnectionChatProps) {
  useLocale();
  const { orgId, data } = useWorkspace();
  const { id: userId } = usePerson();
  const store = useWindowStore();
  const own = useOperation();
  const person = { userId, orgId };
  const [opened, setOpened] = useState(
    () => (isWanted && savedHostingSetupChat(person, hosting.id)) || '',
  );
  if (data.chats.some(({ id }) => id === opened))
    return <OnboardingConversation chatId={opened} step="hosting" />;

  const open = () =>
    own.operate(async () => {
      const asked = { ...person, hosting, chats: data.chats };
      const chatId = await openHostingSetupChat(asked).catch(() => {
        throw new Error('Could not open the setup chat. Try again.');
      });
      await store.refresh();
      setOpened(chatId);
    });

  return (
    <>
      <Button variant="outline" className="self-start" disabled={own.isBusy} onClick={open}>
        <BusyText
          busy={own.isBusy}
          idle={ownedCopy('Open connection chat')}
          working={ownedCopy('Opening connection chat…')}
        />
      </Button>
      <Failure text={own.failure} />
    </>
  );
}
