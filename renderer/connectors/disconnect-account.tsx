/*
 * Looks up which websites use an account and puts the answer into the text of a confirmation
 * dialog. The request runs once per account id, and both its outcomes end as a sentence in
 * `impact`. Until then the dialog counts as busy, so nobody confirms before the effect is told or
 * the lookup has failed.
 */
import { useState } from 'react';
import { type ConnectorAccount, connectorRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { ConfirmDialog } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useLoad, useWorkspace } from '../window/index.ts';

type DisconnectAccountProps = {
  account: ConnectorAccount;
  isBusy: boolean;
  onKeep: () => void;
  onConfirm: () => void;
  /** The dialog has closed, and the button that opened it has gone with its account. */
  onGone: () => void;
};

/** Says which websites will need another account, before one is taken away. */
export function DisconnectAccount(props: DisconnectAccountProps) {
  const { account, isBusy, onKeep, onConfirm, onGone } = props;
  const t = useT();
  const { orgId: org } = useWorkspace();
  // The initialiser runs on the first render, before the dialog can move the focus, so this holds
  // the element that was focused when it opened.
  const [opener] = useState(() => document.activeElement);
  const [impact, setImpact] = useState<string>();

  useLoad(async (isWanted) => {
    const text = await ask(connectorRequests.websitesOfAccount, { org, account: account.id }).then(
      ({ websites, others }) => {
        const users = websites.map(({ name }) => name);
        // With websites Shop and Blog and `others` at 3, the list is Shop, Blog and one phrase
        // counting 3; at 0 nothing is added.
        if (others) users.push(t('connections.accountsImpactOthers', { count: others }));
        return users.length
          ? `${t('connections.accountsImpactWebsites')} ${users.join(', ')}`
          : t('connections.accountsImpactNone');
      },
      () => t('connections.accountsImpactFailed'),
    );
    if (isWanted()) setImpact(text);
  }, account.id);

  return (
    <ConfirmDialog
      title={t('connections.accountsDisconnectTitle', { account: account.label })}
      description={`${t('connections.accountsDisconnectBody')} ${impact ?? t('connections.accountsImpactLoading')}`}
      keep={t('connections.ConnectorsPanelCancel')}
      confirm={t('connections.ConnectorsPanelDisconnect')}
      isBusy={isBusy || impact === undefined}
      onKeep={onKeep}
      onConfirm={onConfirm}
      onClosed={(event) => {
        // An opener still in the document leaves the closing to the dialog. One that was removed,
        // or was null, cancels the default and hands over to `onGone`.
        if (opener?.isConnected) return;
        event.preventDefault();
        onGone();
      }}
    />
  );
}
