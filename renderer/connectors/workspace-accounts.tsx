/*
 * Lists the accounts a workspace shares for one service and lets managers add, reconnect or
 * disconnect them. A sign-in is finished in the browser: `signIn` stores the attempt in `pending`
 * and opens the address, and an effect then asks the service about it until it ends. Cancelling
 * and asking both lead to `welcome` if the account turns out to be connected. The accounts belong
 * to the parent, so `onChanged` has them read again after a change, and `gone` hides a
 * disconnected one meanwhile.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  type AuthorizationAttempt,
  type ConnectorAccount,
  connectorRequests,
  type WorkspaceAccountCatalogue,
} from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Badge, Button, Failure, formatDate, Section } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useIsOpen, useOperation, useWorkspace } from '../window/index.ts';
import { accountAuthorizationUrl, attemptMessage, openAuthorization } from './authorization.ts';
import { DisconnectAccount } from './disconnect-account.tsx';

type WorkspaceAccountsProps = {
  connector: WorkspaceAccountCatalogue['connectors'][number];
  canManage: boolean;
  /** Resolves when the accounts have been read again. */
  onChanged: () => Promise<unknown>;
};
/**
 * `account` is the one being reconnected and undefined for a new one, which decides the message at
 * the end.
 */
type Pending = { attempt: string; account: ConnectorAccount | undefined };

/**
 * In milliseconds, counted from the last answer.
 */
const READ_EVERY = 3000;
/**
 * After a failed question the wait is twice as long, 6 seconds instead of 3.
 */
const AFTER_FAILURE = 6000;

/** The accounts of one service that every website of the workspace may use. */
export function WorkspaceAccounts({ connector, canManage, onChanged }: WorkspaceAccountsProps) {
  const t = useT();
  const { orgId: org } = useWorkspace();
  const { provider, available } = connector;
  const { isBusy, failure, setFailure, operate } = useOperation();
  const [notice, setNotice] = useState('');
  const [pending, setPending] = useState<Pending>();
  const [leaving, setLeaving] = useState<ConnectorAccount>();
  /** Disconnected here, by their ids; the accounts may not be read again soon. */
  const [gone, setGone] = useState<readonly string[]>([]);
  const accounts = connector.accounts.filter(({ id }) => !gone.includes(id));
  const heading = useRef<HTMLHeadingElement>(null);
  const isOpen = useIsOpen();

  const begin = (work: () => Promise<unknown>) => {
    setNotice('');
    return operate(work);
  };
  const signIn = (account?: ConnectorAccount) =>
    begin(async () => {
      // The id goes along only for a reconnection; an empty body asks for a new account.
      const body = account ? { accountId: account.id } : {};
      const answer = await ask(connectorRequests.signIn, { org, provider, body });
      // Worked out before `pending` is set: if it throws, no asking begins for a sign-in that was
      // never opened.
      const address = accountAuthorizationUrl(provider, answer.url);
      if (!isOpen.current) return;
      setPending({ attempt: answer.attemptId, account });
      openAuthorization(address);
    });
  const cancel = () =>
    begin(async () => {
      if (!pending) return;
      const { attempt, account } = pending;
      await ask(connectorRequests.cancelSignIn, { org, attempt });
      // It may just have succeeded.
      const answer = await ask(connectorRequests.attempt, { org, attempt });
      // Cleared only after both requests have been answered, so a cancellation that fails leaves
      // the sign-in pending and the asking goes on.
      setPending(undefined);
      if (answer.status === 'connected') return welcome(answer, account);
      setNotice(t('connections.accountsSignInCancelled'));
    });
  async function welcome(answer: AuthorizationAttempt, reconnected: ConnectorAccount | undefined) {
    const message = reconnected
      ? 'connections.accountsReconnected'
      : 'connections.accountsConnected';
    setNotice(t(message, { account: answer.account?.label ?? '' }));
    await onChanged();
  }

  /** Answers when to ask again; nothing when the sign-in has ended. */
  const readAttempt = useEffectEvent(async ({ attempt, account }: Pending) => {
    try {
      const answer = await ask(connectorRequests.attempt, { org, attempt });
      if (!isOpen.current) return undefined;
      if (answer.status === 'pending') return READ_EVERY;
      // Ends the waiting for every outcome but 'pending': the effect cleans up, and the line with
      // Cancel disappears.
      setPending(undefined);
      if (answer.status !== 'connected') {
        setFailure(attemptMessage(answer, account?.label));
        return undefined;
      }
      await welcome(answer, account);
    } catch (reason) {
      // With a 404 there is no attempt left to ask about, so the sign-in ends with a message.
      // Other failures, such as a lost connection without a status, are taken as passing and the
      // question is repeated.
      if ((reason as { status?: number }).status !== 404) return AFTER_FAILURE;
      setPending(undefined);
      setFailure((reason as Error).message);
    }
    return undefined;
  });
  useEffect(() => {
    if (!pending) return;
    let timer: ReturnType<typeof setTimeout>;
    let isWaiting = true;
    // Each question is planned after the previous answer, so two never overlap. If an answer takes
    // 2 seconds, the questions are 5 seconds apart.
    const wait = (time: number) => {
      timer = setTimeout(async () => {
        const next = await readAttempt(pending);
        // Clearing the timer can't stop a question that is already under way. `isWaiting` keeps
        // its late answer from setting another timer after the cleanup.
        if (next && isWaiting) wait(next);
      }, time);
    };
    wait(READ_EVERY);
    return () => {
      isWaiting = false;
      clearTimeout(timer);
    };
  }, [pending]);

  // `pending` holds a single attempt, so no second sign-in may start beside it. Disconnecting
  // depends on `isBusy` alone and stays possible meanwhile.
  const mayConnect = available && !isBusy && !pending;
  return (
    <Section
      title={t('connections.accountsHeading')}
      titleRef={heading}
      actions={
        canManage && (
          <Button
            // People connect Figma for themselves first.
            variant={provider === 'figma' ? 'outline' : 'default'}
            disabled={!mayConnect}
            onClick={() => signIn()}
          >
            {t('connections.accountsAdd')}
          </Button>
        )
      }
    >
      <p className="text-muted">{t('connections.accountsSharing')}</p>
      {!canManage && <p className="text-muted">{t('connections.accountsManagersOnly')}</p>}
      {pending && (
        <p role="status">
          {t('connections.accountsFinishSignIn')}{' '}
          <Button variant="link" disabled={isBusy} onClick={cancel}>
            {t('connections.ConnectorsPanelCancel')}
          </Button>
        </p>
      )}
      <Failure text={failure} />
      {notice && <p role="status">{notice}</p>}
      {accounts.length ? (
        <ul className="action-rows">
          {accounts.map((account) => (
            <li key={account.id}>
              <strong className="text-strong">{account.label}</strong>
              <span className="me-auto">
                {account.status === 'reconnect' ? (
                  <Badge variant="destructive">
                    {t('connections.siteConnectorsReconnectNeeded')}
                  </Badge>
                ) : (
                  t('connections.accountsConnectedOn', { date: formatDate(account.connectedAt) })
                )}
              </span>
              {canManage && account.status === 'reconnect' && (
                <Button
                  size="sm"
                  disabled={!mayConnect}
                  aria-label={t('connections.accountsReconnectNamed', { account: account.label })}
                  onClick={() => signIn(account)}
                >
                  {t('connections.accountsReconnect')}
                </Button>
              )}
              {canManage && (
                <Button
                  size="sm"
                  variant="outline"
                  disabled={isBusy}
                  aria-label={t('connections.accountsDisconnectNamed', { account: account.label })}
                  onClick={() => {
                    // `failure` and `notice` are shared by all actions here, so what an earlier
                    // one left is cleared before the question opens.
                    setFailure('');
                    setNotice('');
                    setLeaving(account);
                  }}
                >
                  {t('connections.ConnectorsPanelDisconnect')}
                </Button>
              )}
            </li>
          ))}
        </ul>
      ) : (
        <p className="text-muted">{t('connections.accountsNone')}</p>
      )}
      {leaving && (
        <DisconnectAccount
          key={leaving.id}
          account={leaving}
          isBusy={isBusy}
          onKeep={() => setLeaving(undefined)}
          onConfirm={() =>
            begin(async () => {
              const { id, label, revision } = leaving;
              try {
                await ask(connectorRequests.disconnect, { org, account: id, body: { revision } });
                // Reached only if the request succeeded. The account then leaves the list at once,
                // even if reading the accounts again takes long or fails.
                setGone([...gone, id]);
                setNotice(t('connections.accountsDisconnected', { account: label }));
              } finally {
                // Also runs after a failure: the dialog closes, the failure shows in the section,
                // and the accounts are read again in case the list was out of date.
                setLeaving(undefined);
                await onChanged();
              }
            })
          }
          onGone={() => heading.current?.focus()}
        />
      )}
    </Section>
  );
}
