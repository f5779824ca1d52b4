/*
 * Shows a row for each AI provider, with its state and the buttons to connect, refresh, change
 * account or sign out. Actions on a row go through run, which performs the change, reloads that
 * provider's status and keeps the first failure for display. Signing out or changing account first
 * opens ConfirmAccount within the row. Cancelling a sign-in goes past run, since run is still busy
 * waiting for that very sign-in.
 */
import { LoaderCircle } from 'lucide-react';
import { useState } from 'react';
import type { ProviderId, ProviderStatus } from '../../../shared/bridge/index.ts';
import { Badge, Button, Failure, WithAi } from '../../kit/index.ts';
import { errorText, hasPendingSignIn, ownedCopy, useT } from '../../language/index.ts';
import { thisComputer } from '../../this-computer/index.ts';
import { useLoad, useOperation } from '../../window/index.ts';

type AiConnectionsProps = {
  providers: readonly ProviderStatus[];
  refresh: (only?: ProviderId) => Promise<void>;
  /** Inside a setup screen, which shows the state but offers no change of account. */
  embedded?: boolean;
};

/**
 * The question that is open, at most one for the whole list. With change true a new sign-in
 * follows the sign-out; with false it ends there.
 */
type Confirmation = { id: ProviderId; change: boolean };

/** Connects the AI tools of this computer, and signs them out. */
export function AiConnections({ providers, refresh, embedded = false }: AiConnectionsProps) {
  const t = useT();
  const bridge = window.trellane;
  // Keeps the last provider after its work has ended, so it means something only together with
  // isBusy.
  const [pending, setPending] = useState<ProviderId>();
  const { isBusy, failure, setFailure, operate } = useOperation();
  const [confirmation, setConfirmation] = useState<Confirmation>();
  const [signingIn, setSigningIn] = useState(false);

  /** Every change ends with the tools' new state, which may take a while. */
  const run = (id: ProviderId, change: () => Promise<void>) =>
    operate(async () => {
      setPending(id);
      // Closes the question as soon as its work begins.
      setConfirmation(undefined);
      // Caught here so that the refresh below runs after a failed change too, and the row shows
      // what is really the case.
      await change().catch(fail);
      // The change's own failure stays on screen; a failed refresh is reported only if nothing
      // else was.
      await refresh(id).catch((reason) => setFailure((known) => known || messageOf(reason)));
      // Reached after failures as well, since both steps above catch theirs. Otherwise the line
      // that offers to cancel would stay.
      setSigningIn(false);
    });

  // Anything thrown that is no Error, or an Error with an empty message, gets the general text.
  const messageOf = (reason: unknown) =>
    (reason instanceof Error && reason.message) ||
    t('chat.AiConnectionsTheConnectionCouldNotBeChecked');
  const fail = (reason: unknown) => setFailure(messageOf(reason));

  // Leaves signingIn set: run clears it once the sign-in has settled and the status was read
  // again. It must therefore be called within run.
  async function connect(id: ProviderId) {
    setSigningIn(true);
    await bridge?.connectProvider(id);
  }

  // Not wrapped in operate, and its button ignores isBusy, because it has to work while connect is
  // still waiting. It leaves signingIn to run, which resets it when that wait ends.
  async function cancelSignIn() {
    try {
      await bridge?.cancelProviderLogin();
      // The failure text alone can keep the cancel line visible, through hasPendingSignIn, so it
      // has to go as well.
      setFailure('');
      // Without an id, this asks for no provider in particular.
      await refresh();
    } catch (reason) {
      fail(reason);
    }
  }

  // Stands after the hooks, which React needs called in the same order at every render.
  if (!thisComputer().runsAi) return <WithAi />;
  return (
    <section
      aria-label={embedded ? undefined : t('chat.AiConnectionsAISubscriptions')}
      className="flex flex-col gap-3"
    >
      {providers.map((provider) => {
        const { id, name, connected, label, accountEmail, canSignOut } = provider;
        // A busy list disables the buttons of all rows, but only the row at work shows the
        // spinner.
        const isPending = isBusy && pending === id;
        // Account details and changes need the bridge and a connected provider, and are left out
        // during setup.
        const offersAccount = bridge && !embedded && connected;
        return (
          // biome-ignore lint/a11y/useSemanticElements: a row of a list, no set of fields
          <div key={id} role="group" aria-label={name} className="settings-row">
            <div className="flex min-w-0 flex-1 flex-col">
              <span className="flex items-center gap-2">
                <strong className="font-medium text-strong">{name}</strong>
                {connected && <Badge variant="secondary">{t('chat.AiConnectionsConnected')}</Badge>}
              </span>
              {offersAccount && accountEmail && (
                <span className="truncate text-muted text-small" title={accountEmail}>
                  {accountEmail}
                </span>
              )}
              {(embedded || !connected) && (
                <span className="text-muted text-small">
                  {connected ? ownedCopy(label) : errorText(label)}
                </span>
              )}
            </div>
            {offersAccount && canSignOut && (
              <>
                <Button
                  variant="ghost"
                  disabled={isBusy}
                  onClick={() => setConfirmation({ id, change: true })}
                >
                  {t('chat.AiConnectionsChangeAccount')}
                </Button>
                <Button
                  variant="ghost"
                  disabled={isBusy}
                  onClick={() => setConfirmation({ id, change: false })}
                >
                  {t('chat.AiConnectionsSignOutProvider')}
                </Button>
              </>
            )}
            <Button
              variant={connected ? 'outline' : 'default'}
              // Wide enough for its longest state: nothing moves when it is pressed.
              className="min-w-36"
              disabled={!bridge || isBusy}
              onClick={() => run(id, () => (connected ? Promise.resolve() : connect(id)))}
            >
              {isPending && <LoaderCircle className="animate-spin" />}
              {mainLabel(connected, isPending)}
            </Button>
            {confirmation?.id === id && (
              <ConfirmAccount
                change={confirmation.change}
                onKeep={() => setConfirmation(undefined)}
                onConfirm={() =>
                  run(id, async () => {
                    // If this throws, neither the refresh nor the new sign-in starts, and run
                    // shows the reason.
                    await bridge?.disconnectProvider(id);
                    // Still readable although run has already cleared the state: this closure
                    // holds the confirmation of the render in which it was made.
                    if (!confirmation.change) return;
                    // Shows the provider's state after the sign-out while the new sign-in, which
                    // may take long, goes on.
                    await refresh(id);
                    await connect(id);
                  })
                }
              />
            )}
          </div>
        );
      })}
      {(signingIn || hasPendingSignIn(failure)) && (
        <div className="flex items-center gap-3 text-muted">
          <span role="status">{t('chat.AiConnectionsCompleteAnySignInOpenedBy')}</span>
          <Button variant="outline" size="sm" onClick={cancelSignIn}>
            {t('chat.AiConnectionsCancelSignIn')}
          </Button>
        </div>
      )}
      <Failure text={failure} />
    </section>
  );

  // Work in progress comes before a missing bridge, and that before the connection. For a
  // connected provider the button changes nothing itself: run gets an empty change and just reads
  // the status again.
  function mainLabel(connected: boolean, isPending: boolean) {
    if (isPending) return t('chat.AiConnectionsConnecting');
    if (!bridge) return t('chat.AiConnectionsUseTheMacApp');
    return t(connected ? 'chat.AiConnectionsRefresh' : 'chat.AiConnectionsConnect');
  }
}

type ConfirmAccountProps = { change: boolean; onKeep: () => void; onConfirm: () => void };

/**
 * Asks before an account is signed out, and warns if replies are still at work.
 */
function ConfirmAccount({ change, onKeep, onConfirm }: ConfirmAccountProps) {
  const t = useT();
  // False until the answer arrives, so the question can be used at once and the warning joins it
  // later.
  const [isAtWork, setAtWork] = useState(false);
  useLoad(async (isWanted) => {
    // A missing bridge or a failed call gives undefined, which counts as nothing at work. Only
    // replies matter here: 1 shows the warning, 0 does not, whatever the commands and terminals.
    const here = await window.trellane?.runningHere().catch(() => {});
    if (isWanted()) setAtWork(Boolean(here?.replies));
  }, '');
  return (
    // biome-ignore lint/a11y/useSemanticElements: a question with two buttons, no set of fields
    <div
      role="group"
      aria-label={t('chat.AiConnectionsConfirmAccountAction')}
      className="flex basis-full flex-wrap items-center gap-2 pt-2"
    >
      <p className="basis-full text-muted">
        {t(change ? 'chat.AiConnectionsChangeAccountNote' : 'chat.AiConnectionsSignOutNote')}
        {isAtWork && ` ${t('chat.AiConnectionsBackgroundNote')}`}
      </p>
      <Button variant="secondary" onClick={onConfirm}>
        {t(change ? 'chat.AiConnectionsContinueSignIn' : 'chat.AiConnectionsSignOutProvider')}
      </Button>
      <Button variant="ghost" onClick={onKeep}>
        {t('chat.AiConnectionsKeepAccount')}
      </Button>
    </div>
  );
}
