import { useEffect, useEffectEvent, useState } from 'react';
import type { Hosting } from '../../shared/cloud/index.ts';
import { connectionActive, HostingConnector, useHostingRun } from '../guided-connections/index.ts';
import { BusyText, Button, Failure } from '../kit/index.ts';
import { ownedCopy, useLocale } from '../language/index.ts';
import {
  OnboardingConversation,
  openHostingSetupChat,
  savedHostingSetupChat,
} from '../setup-chats/index.ts';
import { startsInConversation, thisComputer } from '../this-computer/index.ts';
import {
  useNavigation,
  useOperation,
  usePerson,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';

/** The hostings whose conversation opens by itself, as soon as their page is there. */
const starting = new Set<string>();

/** Leads to a hosting's connection. In the app the conversation opens there in which it is connected. */
export function useHostingStart(): (hostingId: string) => void {
  const { navigate } = useNavigation();
  return (hostingId) => {
    if (!window.trellane || !thisComputer().runsAi)
      return navigate('hosting-connection', hostingId);
    starting.add(hostingId);
    navigate('hosting-connection', hostingId, 'connection');
  };
}

type ConnectionChatProps = {
  hosting: Hosting;
  /** The person has come for the connection, and finds the conversation open that there is. */
  isWanted: boolean;
  /** Its tab is the one that the person looks at. */
  isShown: boolean;
};

/** The conversation in which the person's AI helps to connect a hosting, or the way to open it. */
export function ConnectionChat({ hosting, isWanted, isShown }: ConnectionChatProps) {
  useLocale();
  const { orgId, data } = useWorkspace();
  const { id: userId } = usePerson();
  const { state: run } = useHostingRun(hosting.id);
  const store = useWindowStore();
  const own = useOperation();
  const person = { userId, orgId };
  const [opened, setOpened] = useState(
    () => (isWanted && savedHostingSetupChat(person, hosting.id)) || '',
  );
  const open = () =>
    own.operate(async () => {
      const asked = { ...person, hosting, chats: data.chats };
      const chatId = await openHostingSetupChat(asked).catch(() => {
        throw new Error('Could not open the setup chat. Try again.');
      });
      await store.refresh();
      setOpened(chatId);
    });
  const begin = useEffectEvent(() => {
    if (starting.delete(hosting.id)) open();
  });
  useEffect(() => begin(), []);
  if (data.chats.some(({ id }) => id === opened))
    return isShown ? <OnboardingConversation chatId={opened} step="hosting" /> : null;

  return (
    <>
      {startsInConversation(hosting.provider) && connectionActive(run) && (
        <HostingConnector hostingId={hosting.id} provider={hosting.provider} busy={false} inChat />
      )}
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
