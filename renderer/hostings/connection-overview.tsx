import { useState } from 'react';
import type { Hosting } from '../../shared/cloud/index.ts';
import { HostingConnector } from '../guided-connections/index.ts';
import { Failure, Section } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { openHostingSetupChat, useStepChats } from '../setup-chats/index.ts';
import { useOperation, usePerson, useWindowStore, useWorkspace } from '../window/index.ts';
import { ConnectionChat } from './connection-chat.tsx';
import { addsWebsitesByAddress, verifiedAccess } from './kinds.ts';

type ConnectionOverviewProps = {
  hosting: Hosting;
  busy: boolean;
  isWanted: boolean;
  /** It is the tab that the person looks at. */
  isShown: boolean;
  /** The page has the conversations of its steps beside itself. */
  isEmbedded: boolean;
};

/** How a hosting stands that is connected in the person's own browser, and what connects it. */
export function ConnectionOverview(props: ConnectionOverviewProps) {
  const { hosting, busy, isWanted, isShown, isEmbedded } = props;
  const t = useT();
  const { sitegroundAccess } = hosting.connection;
  const isVerified = hosting.status === 'verified';
  const hasChat = window.trellane !== undefined && !isEmbedded;
  return (
    <>
      {(sitegroundAccess || isVerified) && (
        <Section
          title={t(
            verifiedAccess(hosting).isVerified
              ? 'websites.HostingConnectionHostingConnected'
              : 'websites.HostingConnectionServerSetupIncomplete',
          )}
        >
          <p className="text-muted">
            {t('websites.HostingConnectionPassiveConnectionBrowserSetupOngoingWebsite')}
          </p>
          {hasChat && isVerified && addsWebsitesByAddress(hosting) && (
            <p>{t('websites.askForAnotherWebsite')}</p>
          )}
        </Section>
      )}
      {hasChat ? (
        <ConnectionChat hosting={hosting} isWanted={isWanted} isShown={isShown} />
      ) : (
        <ConnectorBesideChats hosting={hosting} busy={busy} />
      )}
    </>
  );
}

/** The conversation in which an agent connects the hosting stands beside the page. */
function ConnectorBesideChats({ hosting, busy }: { hosting: Hosting; busy: boolean }) {
  const { orgId, data } = useWorkspace();
  const { id: userId } = usePerson();
  const store = useWindowStore();
  const stepChats = useStepChats();
  const { isBusy, failure, operate } = useOperation();
  const websites = data.sites.filter(({ hosting_id }) => hosting_id === hosting.id).length;
  /** So many there were when the person last asked for one more. */
  const [asked, setAsked] = useState<number>();
  const showChat = () =>
    operate(async () => {
      const chatId = await openHostingSetupChat({
        userId,
        orgId,
        hosting,
        chats: data.chats,
        isAnother: hosting.status === 'verified' && asked !== websites,
      });
      setAsked(websites);
      await store.refresh();
      stepChats?.report('hosting', chatId);
      stepChats?.show(chatId);
    });
  return (
    <>
      <HostingConnector
        hostingId={hosting.id}
        provider={hosting.provider}
        busy={busy || isBusy}
        {...(stepChats && { onConnectChat: showChat })}
      />
      <Failure text={failure} />
    </>
  );
}
