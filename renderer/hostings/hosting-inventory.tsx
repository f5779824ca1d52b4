import { useState } from 'react';
import { type Hosting, websiteRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, Failure, Input } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { websiteHealth } from '../websites/index.ts';
import {
  useNavigation,
  useOperation,
  useSelectedWebsite,
  useWindowStore,
  useWorkspace,
} from '../window/index.ts';
import { hostingInventory, type InventoryAccount, type InventoryWebsite } from './inventory.ts';
import { InventoryAccountList } from './inventory-account.tsx';
import { InventoryRow } from './inventory-row.tsx';
import { isCustomServerHosting } from './kinds.ts';

/** Fewer than these are found by looking. */
const SEARCHED_FROM = 6;

type HostingInventoryProps = { hosting: Hosting; onConnection: () => void };

/** The websites of one hosting, each with how it stands or what brings it into the workspace. */
export function HostingInventory({ hosting, onConnection }: HostingInventoryProps) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const { navigate } = useNavigation();
  const { selectWebsite, openWebsiteChat } = useSelectedWebsite();
  const { isBusy, failure, operate } = useOperation();
  const [connecting, setConnecting] = useState('');
  const [search, setSearch] = useState('');
  const accounts = hostingInventory(hosting, data);
  const websites = accounts.flatMap((account) => account.websites);
  const grants = new Map(data.website_grants.map((grant) => [grant.site_id, grant]));
  const healthOf = ({ site }: InventoryWebsite) => site && websiteHealth(site, grants.get(site.id));
  const filter = search.trim().toLowerCase();
  const shown = accounts.flatMap((account) => {
    const found = matching(account, filter);
    return found ? [{ account, found }] : [];
  });

  function open(siteId: string) {
    selectWebsite(siteId);
    navigate('website-settings', 'connections');
  }

  /** Only what was found on a server is added by itself; other hostings have a connector for it. */
  function connect({ id, customWebsiteId }: InventoryWebsite) {
    if (!customWebsiteId) return onConnection();
    operate(async () => {
      setConnecting(id);
      try {
        const body = { hostingId: hosting.id, customWebsiteId };
        const answer = await ask(websiteRequests.create, { org: orgId, body });
        if (!answer.ok) throw new Error(answer.error);
        await store.refresh();
        await openWebsiteChat(answer.id);
      } finally {
        setConnecting('');
      }
    }, t('websites.HostingInventoryCouldNotCompleteThisActionTry'));
  }

  const needsReview = websites.some(
    ({ canConnect, site }) => !canConnect && site?.status !== 'verified',
  );
  const isKnown = websites.length > 0 || hosting.connection.ssh?.fingerprint !== undefined;
  return (
    <section
      aria-label={t('websites.HostingInventoryHostingInventory')}
      aria-busy={isBusy}
      className="flex flex-col gap-3"
    >
      <div className="flex flex-wrap items-center gap-3">
        <h3 className="text-strong">{t('websites.HostingInventoryWebsites')}</h3>
        <p className="me-auto text-muted text-small">
          {t('websites.HostingInventoryWebsiteCount', {
            count: websites.length,
            saved: websites.filter((website) => healthOf(website)?.savedAccess).length,
          })}
        </p>
        <Button
          variant={isKnown ? 'outline' : 'default'}
          size="sm"
          disabled={isBusy}
          onClick={onConnection}
        >
          {t(
            isKnown
              ? 'websites.HostingInventoryConnectionSettings'
              : 'websites.HostingInventoryConnectHosting',
          )}
        </Button>
      </div>
      <Failure text={failure} />
      {websites.length >= SEARCHED_FROM && (
        <Input
          type="search"
          aria-label={t('websites.HostingInventoryFindAWebsiteOrAccount')}
          placeholder={t('websites.HostingInventorySearchWebsites')}
          value={search}
          onChange={({ target }) => setSearch(target.value)}
        />
      )}
      {shown.map(({ account, found }) => (
        <InventoryAccountList
          key={account.id}
          account={account}
          websites={found}
          isAlone={accounts.length === 1}
          isOpen={accounts.length === 1 || filter !== ''}
          row={(website) => (
            <InventoryRow
              key={website.id}
              website={website}
              health={healthOf(website)}
              isBusy={isBusy}
              isConnecting={connecting === website.id}
              onOpen={open}
              onConnect={connect}
              onSetUp={onConnection}
            />
          )}
        />
      ))}
      {!websites.length && (
        <p className="text-muted">
          {t('websites.HostingInventoryConnectThisHostingToDiscoverIts')}
        </p>
      )}
      {filter && !shown.length && (
        <p className="text-muted">{t('websites.HostingInventoryNoMatchingWebsitesOrAccounts')}</p>
      )}
      {needsReview && (
        <p className="text-muted">
          {t(
            isCustomServerHosting(hosting)
              ? 'websites.HostingInventoryTheseWebsitesNeedConnectionReviewCheck'
              : 'websites.HostingInventoryTheseWebsitesHaveBeenFoundBut',
          )}
        </p>
      )}
    </section>
  );
}

/** What an account holds of what is searched for: all of it where the account itself is meant. */
function matching({ name, providerName = '', websites }: InventoryAccount, filter: string) {
  if (`${name} ${providerName}`.toLowerCase().includes(filter)) return websites;
  const found = websites.filter(({ hostname }) => hostname.toLowerCase().includes(filter));
  return found.length ? found : undefined;
}
