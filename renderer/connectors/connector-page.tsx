import type { ReactNode } from 'react';
import type {
  PersonalConnectionStatus,
  WorkspaceAccountCatalogue,
} from '../../shared/cloud/index.ts';
import type { useRemote } from '../cloud/index.ts';
import { Badge, Button, Failure } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { routeUrl } from '../routes/index.ts';
import type { CatalogueEntry } from './catalogue.ts';
import { WorkspaceAccounts } from './workspace-accounts.tsx';

type Remote<Value> = ReturnType<typeof useRemote<Value>>;
type ConnectorPageProps = {
  connector: CatalogueEntry;
  accounts: Remote<WorkspaceAccountCatalogue>;
  /** The person's own connection, where there is such a thing. */
  personal: Remote<PersonalConnectionStatus> | undefined;
};

/** One connector: what it offers, and the accounts that the workspace's websites share. */
export function ConnectorPage({ connector, accounts, personal }: ConnectorPageProps) {
  const t = useT();
  const { name, icon: Icon, category, description, provider } = connector;
  const shared = accounts.value?.connectors.find((entry) => entry.provider === provider);
  const hasAccounts = shared !== undefined && (shared.available || shared.accounts.length > 0);
  const isPlanned = connector.plans !== undefined && !hasAccounts;

  return (
    <>
      <nav aria-label={t('connections.ConnectorsPanelBreadcrumb')} className="flex gap-2">
        <a href={routeUrl({ page: 'connectors' }, Boolean(window.trellane))} className="underline">
          {t('connections.ConnectorsPanelConnectors')}
        </a>
        <span aria-hidden>/</span>
        <span aria-current="page">{name}</span>
      </nav>
      <header className="flex flex-wrap items-center gap-3">
        <Icon aria-hidden />
        <h2 tabIndex={-1} className="font-semibold text-strong text-title">
          {name}
        </h2>
        <span className="me-auto text-muted">{ownedCopy(category)}</span>
        {connector.id === 'clarity' && (
          <Badge variant="outline">{t('connections.ConnectorsPanelInDevelopment')}</Badge>
        )}
        {isPlanned && <Badge variant="outline">{t('connections.ConnectorsPanelPlanned')}</Badge>}
        {personal?.value?.status === 'unavailable' && (
          <Badge variant="outline">{t('connections.ConnectorsPanelNotAvailable')}</Badge>
        )}
      </header>
      <p>{t(description)}</p>
      {contentOf(connector.id)}
      {isPlanned && <Plans items={connector.plans ?? []} />}
      {hasAccounts && (
        <WorkspaceAccounts
          connector={shared}
          canManage={accounts.value?.canManage ?? false}
          onChanged={accounts.reload}
        />
      )}
      {!accounts.value && provider && accounts.error !== undefined && (
        <Failure text={t('connections.accountsLoadFailed')}>
          <Button variant="link" onClick={accounts.reload}>
            {t('connections.siteConnectorsTryAgain')}
          </Button>
        </Failure>
      )}
    </>
  );

  function contentOf(id: string): ReactNode {
    if (id === 'clarity')
      return (
        <>
          <p>{t('connections.ConnectorsPanelClaritySCurrentConnectionRequiresProject')}</p>
          <p>{t('connections.ConnectorsPanelConnectYourOwnAccountWhenThis')}</p>
        </>
      );
    if (id === 'figma' && personal?.value?.status === 'unavailable')
      return <p>{t('connections.ConnectorsPanelTrellaneSFigmaConnectionStillNeeds')}</p>;
    if (id === 'hotjar' && personal?.value?.status === 'unavailable')
      return <p>{t('connections.ContentsquareDetailsContentsquareSignInIsNotAvailable')}</p>;
    return null;
  }
}

function Plans({ items }: { items: readonly string[] }) {
  const t = useT();
  return (
    <section className="flex flex-col gap-2">
      <p>{t('connections.ConnectorsPanelThisConnectorIsNotAvailableYet')}</p>
      <h3 className="text-strong">{t('connections.ConnectorsPanelWhatItWillBringToTrellane')}</h3>
      <ul className="list-disc ps-5">
        {items.map((item) => (
          <li key={item}>{ownedCopy(item)}</li>
        ))}
      </ul>
      <p className="text-muted">{t('connections.ConnectorsPanelReadOnlyAccess')}</p>
    </section>
  );
}
