import { Check, LoaderCircle } from 'lucide-react';
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  type Hosting,
  hostingRequests,
  managesWorkspace,
  type ServerAddress,
} from '../../shared/cloud/index.ts';
import { providerOf } from '../../shared/hosting-providers.ts';
import { ask } from '../cloud/index.ts';
import { connectionActive, useHostingRun } from '../guided-connections/index.ts';
import {
  Button,
  ConfirmDialog,
  Failure,
  focusShown,
  Loading,
  PageTop,
  Tabs,
  TabsContent,
  TabsList,
  TabsTrigger,
} from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { OpenToOthers, ResourceSharing } from '../sharing/index.tsx';
import { isConnectable, isLedByAi, thisComputer } from '../this-computer/index.ts';
import { offerFocus, useNavigation, useWindowStore, useWorkspace } from '../window/index.ts';
import { AdmToolsSetup } from './adm-tools-setup.tsx';
import { ConnectionChat, useHostingStart } from './connection-chat.tsx';
import { ConnectionOverview } from './connection-overview.tsx';
import { HostingInventory } from './hosting-inventory.tsx';
import { HostingServers } from './hosting-servers.tsx';
import {
  isAdmTools,
  isListedByAccount,
  isSiteGround,
  verifiesServerAccessManually,
} from './kinds.ts';
import { ManualSteps } from './manual-steps.tsx';
import { ProviderConnection } from './provider-connection.tsx';
import { SiteGroundSetup } from './siteground-setup.tsx';
import { useConnection } from './use-connection.ts';

type ConnectionPanelProps = {
  hosting: Hosting;
  section: string | undefined;
  /** On a page of its own heading, which is only about the connection. */
  isEmbedded?: boolean;
  /** Leaves it; the list of hostings by itself. */
  onClose?: () => void;
  /** What the person's AI proposes. */
  suggestedServer?: ServerAddress | undefined;
};
type Tab = 'websites' | 'overview' | 'connection' | 'servers';

/** How one hosting is connected, and what lies on it. */
export function ConnectionPanel(props: ConnectionPanelProps) {
  const { hosting, section, isEmbedded, suggestedServer, onClose } = props;
  const t = useT();
  const { data } = useWorkspace();
  const { navigate } = useNavigation();
  const store = useWindowStore();
  /** Connected in the person's own browser; what is done by hand has a tab beside that. */
  const isLed = isLedByAi(hosting.provider);
  const connectionTab = isLed ? 'overview' : 'connection';
  /** Where its server access is, which a person may have entered by hand. */
  const accessTab =
    verifiesServerAccessManually(hosting) && hosting.connection.ssh ? 'connection' : connectionTab;
  const { state: led } = useHostingRun(hosting.id);
  /** A connection that wants something of the person, or has failed. */
  const isConnecting = connectionActive(led);
  const isRunFirst = led?.purpose === 'hosting' && (isConnecting || led.status === 'failed');
  const [tab, setTab] = useState<Tab>(() => {
    if (section === 'manual') return 'connection';
    return section || isRunFirst ? connectionTab : 'websites';
  });
  const start = useHostingStart();
  const hasChat =
    window.trellane !== undefined && thisComputer().runsAi && isConnectable(hosting.provider);
  const connection = useConnection(hosting.id, tab, () => {
    // The setup of a website shows them in its next step.
    if (!isEmbedded) setTab('websites');
  });
  const { context, busy, setBusy, error, setError, notice, run, reload } = connection;
  const isConnected = led?.status === 'complete';
  const forgetFailure = useEffectEvent(() => context && setError(''));
  useEffect(() => {
    if (isConnected) forgetFailure();
  }, [isConnected]);
  const [isRemoving, setRemoving] = useState(false);
  const heading = useRef<HTMLHeadingElement>(null);
  useEffect(() => offerFocus(heading.current), []);
  const isUntouched =
    hosting.status !== 'verified' &&
    !data.sites.some(({ hosting_id }) => hosting_id === hosting.id);
  const mayShare = managesWorkspace(data);

  function close() {
    if (onClose) return onClose();
    navigate('hostings');
    requestAnimationFrame(() => focusShown(`[data-hosting-id="${hosting.id}"]`));
  }

  async function remove() {
    setBusy('Removing hosting');
    setError('');
    try {
      await ask(hostingRequests.remove, connection.place);
      await store.refresh();
      close();
    } catch (reason) {
      const { message } = reason as Error;
      setError(message || t('websites.HostingConnectionCouldNotRemoveHosting'));
      setBusy('');
    }
  }

  return (
    <div className={isEmbedded ? 'flex flex-col' : 'mx-auto flex max-w-240 flex-col gap-4 p-6'}>
      {!isEmbedded && (
        <PageTop
          parent={
            <button type="button" disabled={busy !== ''} onClick={close}>
              {t('websites.HostingConnectionHostings')}
            </button>
          }
          title={isListedByAccount(hosting) ? providerOf(hosting.provider).name : hosting.name}
          titleRef={heading}
        />
      )}
      <Tabs value={tab} onValueChange={(next) => setTab(next as Tab)}>
        <TabsList
          variant="line"
          hidden={isEmbedded && !isLed}
          aria-label={t('websites.HostingConnectionHostingSettings')}
        >
          {!isEmbedded && (
            <TabsTrigger value="websites" disabled={busy !== ''}>
              {t('websites.HostingConnectionWebsitesDomains')}
            </TabsTrigger>
          )}
          {isLed && (
            <TabsTrigger value="overview" disabled={busy !== ''}>
              {t('websites.HostingConnectionConnection')}
            </TabsTrigger>
          )}
          <TabsTrigger value="connection" disabled={busy !== '' || (isLed && isConnecting)}>
            {t(
              isLed
                ? 'websites.HostingConnectionManualSetup'
                : 'websites.HostingConnectionConnection',
            )}
          </TabsTrigger>
          {!isEmbedded && (
            <TabsTrigger value="servers" disabled={busy !== ''}>
              {t('websites.HostingConnectionServers')}
            </TabsTrigger>
          )}
        </TabsList>
        <TabsContent value="websites" className="flex flex-col gap-6 pt-4">
          <HostingInventory
            hosting={hosting}
            onConnection={() => (isUntouched && hasChat ? start(hosting.id) : setTab(accessTab))}
            onSetUp={() => (hasChat ? start(hosting.id) : setTab(connectionTab))}
          />
          {mayShare && <ResourceSharing kind="hosting" id={hosting.id} name={hosting.name} />}
        </TabsContent>
        {/* What was typed and opened in a tab is still there when the person comes back to it. */}
        <div hidden={tab === 'websites'} className="flex flex-col gap-4 pt-4">
          <Failure
            text={error}
            {...(!context && {
              retry: () => run('Loading connection', async () => reload().then(() => ({}))),
              retryText: t('websites.HostingConnectionRetryLoading'),
            })}
          />
          {context ? (
            <>
              {mayShare && <OpenToOthers hosting={hosting.id} />}
              {isLed && (
                <TabsContent
                  value="overview"
                  forceMount
                  hidden={tab !== 'overview'}
                  className="flex flex-col gap-4"
                >
                  <ConnectionOverview
                    hosting={hosting}
                    busy={busy !== ''}
                    isWanted={section === 'connection'}
                    isShown={tab === 'overview'}
                    isEmbedded={isEmbedded === true}
                  />
                </TabsContent>
              )}
              <TabsContent
                value="connection"
                forceMount
                hidden={tab !== 'connection'}
                className="flex flex-col gap-4"
              >
                {!isEmbedded && <ProviderConnection place={connection.place} />}
                {isSiteGround(hosting) && (
                  <SiteGroundSetup hosting={hosting} {...connection} context={context} />
                )}
                {verifiesServerAccessManually(hosting) && (
                  <ManualSteps
                    {...{ hosting, ...connection, context, suggestedServer }}
                    isWanted={section === 'manual'}
                  />
                )}
                {/* A form that waits to be filled in stands before the conversation, which is as long as the page. */}
                {!isLed && hasChat && !isEmbedded && (
                  <ConnectionChat
                    hosting={hosting}
                    isWanted={section === 'connection'}
                    isShown={tab === 'connection'}
                  />
                )}
                {isAdmTools(hosting) && (
                  <AdmToolsSetup hosting={hosting} {...connection} context={context} />
                )}
              </TabsContent>
              <TabsContent value="servers">
                <HostingServers
                  hosting={hosting}
                  onSetUp={() => setTab(accessTab)}
                  onChange={() => setTab('connection')}
                />
              </TabsContent>
              {notice && (
                <p role="status" className="flex items-center gap-2">
                  <Check className="size-4 text-success" /> {ownedCopy(notice)}
                </p>
              )}
              {busy && (
                <p role="status" className="flex items-center gap-2 text-muted">
                  <LoaderCircle className="size-4 animate-spin" /> {ownedCopy(busy)}…
                </p>
              )}
              <footer className="pt-4">
                <Button
                  variant="outline"
                  disabled={busy !== '' || isConnecting}
                  onClick={() => {
                    setError('');
                    setRemoving(true);
                  }}
                >
                  {t('websites.HostingConnectionRemoveHosting')}
                </Button>
              </footer>
            </>
          ) : (
            !error && <Loading>{t('websites.HostingConnectionLoadingConnection')}</Loading>
          )}
        </div>
      </Tabs>
      {isRemoving && (
        <ConfirmDialog
          title={t('websites.HostingConnectionRemoveHosting2')}
          description={`${t('websites.HostingConnectionRemove')} ${hosting.name} ${t('websites.HostingConnectionAndItsSavedConnectionFromThis')}`}
          keep={t('websites.HostingConnectionCancel')}
          confirm={t('websites.HostingConnectionRemoveHosting')}
          working={t('websites.HostingConnectionRemoving')}
          isBusy={busy !== ''}
          failure={error}
          onKeep={() => setRemoving(false)}
          onConfirm={remove}
        />
      )}
    </div>
  );
}
