import type { ReactNode } from 'react';
import type { connectorRequests } from '../../shared/cloud/index.ts';
import type { Remote } from '../cloud/index.ts';
import { Badge, Failure } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';
import type { CatalogueEntry } from './catalogue.ts';
import { ContentsquareDetails } from './contentsquare-details.tsx';
import { Heading } from './heading.tsx';
import { McpFigmaDetails } from './mcp-figma-details.tsx';
import { type PersonalConnection, settled } from './personal-connection.ts';
import { WebFigmaDetails } from './web-figma-details.tsx';
import { WhatIsRead } from './what-is-read.tsx';
import { WorkspaceAccounts } from './workspace-accounts.tsx';

type ConnectorPageProps = {
  connector: CatalogueEntry;
  accounts: Remote<typeof connectorRequests.accounts>;
  figma: PersonalConnection;
  contentsquare: PersonalConnection;
};

/** One connector: the person's own connection, and the accounts that the workspace's websites share. */
export function ConnectorPage({ connector, accounts, figma, contentsquare }: ConnectorPageProps) {
  const t = useT();
  const { provider } = connector;
  const shared = accounts.value?.connectors.find((entry) => entry.provider === provider);
  const { data } = useWorkspace();
  const hasAccounts = shared !== undefined && (shared.available || shared.accounts.length > 0);

  return (
    <>
      {own()}
      {hasAccounts && (
        <WorkspaceAccounts
          connector={shared}
          canManage={accounts.value?.canManage ?? false}
          onChanged={accounts.reload}
        />
      )}
      {!accounts.value && provider && accounts.error !== undefined && (
        <Failure
          text={t('connections.accountsLoadFailed')}
          retry={accounts.reload}
          retryText={t('connections.siteConnectorsTryAgain')}
        />
      )}
    </>
  );

  function own(): ReactNode {
    if (data.shared && (connector.id === 'figma' || connector.id === 'hotjar'))
      return (
        <>
          <Heading connector={connector} />
          <p>{t(connector.description)}</p>
          <p>{t('connections.connectorMembersOnly')}</p>
        </>
      );
    switch (connector.id) {
      case 'figma':
        return window.trellane ? (
          <McpFigmaDetails
            connector={connector}
            onStatus={(status) => figma.report(settled(status))}
          />
        ) : (
          <WebFigmaDetails connector={connector} connection={figma} />
        );
      case 'hotjar':
        return (
          <>
            <Heading connector={connector} />
            <p>{t(connector.description)}</p>
            <ContentsquareDetails connection={contentsquare} />
          </>
        );
      case 'clarity':
        return (
          <>
            <Heading connector={connector}>
              <Badge variant="outline">{t('connections.ConnectorsPanelInDevelopment')}</Badge>
            </Heading>
            <p>{t(connector.description)}</p>
            <p>{t('connections.ConnectorsPanelClaritySCurrentConnectionRequiresProject')}</p>
            <p>{t('connections.ConnectorsPanelConnectYourOwnAccountWhenThis')}</p>
          </>
        );
      default:
        return (
          <>
            <Analytics
              connector={connector}
              isPlanned={accounts.value !== undefined && !data.shared && !hasAccounts}
            />
            {hasAccounts && <p>{t('connections.connectorReportsUnread')}</p>}
            {data.shared && <p>{t('connections.accountsMembersOnly')}</p>}
          </>
        );
    }
  }
}

/** A service with nothing but the workspace's accounts, which may be still to come. */
function Analytics({ connector, isPlanned }: { connector: CatalogueEntry; isPlanned: boolean }) {
  const t = useT();
  return (
    <>
      <Heading connector={connector}>
        {isPlanned && <Badge variant="outline">{t('connections.ConnectorsPanelPlanned')}</Badge>}
      </Heading>
      <p>{t(connector.description)}</p>
      {isPlanned && (
        <>
          <p>{t('connections.ConnectorsPanelThisConnectorIsNotAvailableYet')}</p>
          <WhatIsRead
            heading={t('connections.ConnectorsPanelWhatItWillBringToTrellane')}
            items={(connector.plans ?? []).map(ownedCopy)}
            limits={[t('connections.ConnectorsPanelReadOnlyAccess')]}
          />
        </>
      )}
    </>
  );
}
