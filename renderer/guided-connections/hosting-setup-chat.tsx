/*
 * Composes the panel above a set-up conversation out of the run, the facts from `useSetupFacts`
 * and the provider's way to connect. When the panel is shown and everything needed is present, an
 * effect starts the guided run once a pending start for this chat is consumed. What the person
 * sees then depends on the way: the connector for guided hostings, browser controls for those led
 * by chat, or a button to the settings. Cloudways adds its account block on top.
 */
import { useEffect, useEffectEvent } from 'react';
import { cloudwaysRequests, type Hosting } from '../../shared/cloud/index.ts';
import { providerOf } from '../../shared/hosting-providers.ts';
import { ask } from '../cloud/index.ts';
import { Button, classes, Failure } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { consumeHostingSetupStart } from '../setup-chats/index.ts';
import { startsInConversation, wayToConnect } from '../this-computer/index.ts';
import { useAi, useOperation, useWorkspace } from '../window/index.ts';
import { HostingConnector } from './hosting-connector.tsx';
import { connectionActive, useHostingRun } from './runs.tsx';
import { hostingProgress } from './saved-progress.ts';
import { ConnectionStepsCard } from './steps-card.tsx';
import { useSetupFacts } from './use-setup-facts.ts';

type HostingSetupChatProps = {
  hosting: Hosting;
  chatId: string;
  /** The conversation is on screen. */
  isShown: boolean;
  /** Leads to the hosting's own connection settings. */
  onOpenDetails: () => void;
};

/** What stands above the conversation in which a hosting is connected: how far that is, and what the provider needs. */
export function HostingSetupChat(props: HostingSetupChatProps) {
  const { hosting, chatId, isShown, onOpenDetails } = props;
  const t = useT();
  const { selection } = useAi();
  const { state, start } = useHostingRun(hosting.id);
  const facts = useSetupFacts(hosting, isShown, state?.status);
  const { account, websites, live } = facts;
  const { provider } = hosting;
  const brand = ownedCopy(providerOf(provider).name);
  const way = wayToConnect(provider);
  const isCloudways = provider === 'cloudways';
  // Once the SSH access has a verification time, the Cloudways hint to set up the server is no
  // longer shown.
  const isInServer = hosting.connection.ssh?.verifiedAt !== undefined;
  const isLedByChat = way === 'conversation';
  // Cloudways is guided only while its account access is available. Without that it falls back to
  // the steps card, with the settings button if its way is 'by-hand'.
  const isGuided = startsInConversation(provider) && (!isCloudways || account.available);
  // Rendered only where no run lists its own steps. A guided hosting whose run is not for a single
  // website already gets them from `RunDetails` inside `HostingConnector`, and would otherwise
  // show two lists.
  const steps = (
    <ConnectionStepsCard
      name={brand}
      progress={hostingProgress({ hosting, websites, account, live })}
    />
  );

  // An effect event reads the latest selection, run and hosting when it is called, so these need
  // not be dependencies that would run the effect again at each change.
  const begin = useEffectEvent(() => {
    // The order matters: without a selection `||` ends here before the pending start is consumed,
    // so it is still there when an AI has been selected.
    if (!selection || !consumeHostingSetupStart(chatId)) return;
    // A run under way or a verified hosting is left alone, even though the pending start has been
    // consumed by then.
    if (!connectionActive(state) && hosting.status !== 'verified') start({ selection });
  });
  // A single boolean, so the effect runs when the last condition comes true, for example when the
  // selection arrives after the panel is already shown.
  const mayBegin = isShown && isGuided && selection !== undefined && window.trellane !== undefined;
  useEffect(() => {
    if (mayBegin) begin();
  }, [mayBegin]);

  return (
    <section
      aria-label={ownedCopy('Connection checkpoints')}
      className={classes(
        'flex shrink-0 flex-col items-start gap-3 overflow-auto border-line border-b p-4',
        // Whoever has to choose sees all that they can choose from.
        state?.choices?.length ? 'max-h-[85%]' : 'max-h-[45%]',
      )}
    >
      <h2 className="font-semibold text-strong">
        {brand} · {hosting.name}
      </h2>
      {isCloudways && account.authorized && (
        <CloudwaysAccount
          hostingId={hosting.id}
          isBusy={connectionActive(state)}
          onDisconnected={facts.forgetAccount}
        />
      )}
      {isCloudways && account.authorized && !connectionActive(state) && !isInServer && (
        <>
          <p>{t('connections.cloudwaysServerNext')}</p>
          <Button variant="outline" size="sm" onClick={onOpenDetails}>
            {t('connections.cloudwaysServerSetUp')}
          </Button>
        </>
      )}
      {isLedByChat && (
        <BrowserControls hostingId={hosting.id} chatId={chatId} onOpenDetails={onOpenDetails} />
      )}
      {(isGuided || connectionActive(state)) && (
        <HostingConnector hostingId={hosting.id} provider={provider} busy={false} inChat />
      )}
      {(!isGuided || !state || state.purpose === 'website') && steps}
      {!isGuided && !isLedByChat && (!isCloudways || way === 'by-hand') && (
        <Button variant="outline" onClick={onOpenDetails}>
          {ownedCopy('Open secure connection settings')}
        </Button>
      )}
    </section>
  );
}

type CloudwaysAccountProps = { hostingId: string; isBusy: boolean; onDisconnected: () => void };

function CloudwaysAccount({ hostingId, isBusy, onDisconnected }: CloudwaysAccountProps) {
  const { orgId } = useWorkspace();
  // Each of the two control blocks has its own operation, so a failure shows beside the buttons
  // that caused it.
  const own = useOperation();

  const disconnect = () =>
    own.operate(async () => {
      const place = { org: orgId, hosting: hostingId };
      // A rejected request becomes undefined, so it ends in the same error as an answer that does
      // not confirm the disconnection.
      const answer = await ask(cloudwaysRequests.disconnect, place).catch(() => undefined);
      if (!answer?.disconnected) throw new Error('Could not disconnect Cloudways API access.');
      // Reached only after a confirmed disconnection, so the parent does not forget an account
      // that is still authorized.
      onDisconnected();
    });

  return (
    <>
      <p role="status">{ownedCopy('Cloudways API access is authorized.')}</p>
      <Button variant="outline" size="sm" disabled={own.isBusy || isBusy} onClick={disconnect}>
        {ownedCopy('Disconnect my Cloudways API access')}
      </Button>
      <Failure text={own.failure} />
    </>
  );
}

type BrowserControlsProps = { hostingId: string; chatId: string; onOpenDetails: () => void };

/** For the browser in which the conversation's agent works. */
function BrowserControls({ hostingId, chatId, onOpenDetails }: BrowserControlsProps) {
  const { orgId } = useWorkspace();
  const own = useOperation();

  const stopBrowser = () =>
    own.operate(async () => {
      // `as const` keeps `action` a literal type; as a plain string it would not tell the bridge's
      // type which request this is.
      const request = { action: 'stop-chat', orgId, hostingId, chatId } as const;
      const stopped = await window.trellane?.hostingConnector(request).catch(() => undefined);
      // Null is the bridge's sign of success here. Undefined means that there is no bridge or that
      // the call was rejected, so the comparison must stay strict: `!= null` would take both for
      // success.
      if (stopped !== null) throw new Error('Could not stop the browser session. Try again.');
    });

  return (
    <>
      <div className="flex flex-wrap gap-2">
        <Button variant="outline" size="sm" onClick={onOpenDetails}>
          {ownedCopy('Open connection details')}
        </Button>
        <Button variant="outline" size="sm" disabled={own.isBusy} onClick={stopBrowser}>
          {ownedCopy('Stop browser connection')}
        </Button>
      </div>
      <Failure text={own.failure} />
    </>
  );
}
