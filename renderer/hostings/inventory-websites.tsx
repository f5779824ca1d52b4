/*
 * Lays out the accounts of a hosting with a search field, hints for what is missing and, where
 * websites are added by hand, a form for that. The search narrows the accounts through matching,
 * and what is left goes to InventoryAccountList together with the caller's row function. The hints
 * are worked out from all websites, not from those searched for, so typing doesn't make them come
 * and go. Connecting and setting up are left to the caller.
 */
import { type ReactNode, useState } from 'react';
import type { Hosting } from '../../shared/cloud/index.ts';
import { Input } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useNavigation, useWorkspace } from '../window/index.ts';
import { AddWebsite } from './add-website.tsx';
import { type InventoryAccount, type InventoryWebsite, noWebsiteToAddHint } from './inventory.ts';
import { InventoryAccountList } from './inventory-account.tsx';
import {
  addsWebsitesByAddress,
  hasHostingInventory,
  isAccountConnected,
  isCustomServerHosting,
  isServerReady,
  isServerRefused,
  isServerSeen,
} from './kinds.ts';
import { websiteSource } from './new-website.ts';

/** Fewer than these are found by looking. */
const SEARCHED_FROM = 6;

type InventoryWebsitesProps = {
  hosting: Hosting;
  accounts: readonly InventoryAccount[];
  /**
   * Passed on untouched; this component knows nothing of what a row shows or does.
   */
  row: (website: InventoryWebsite) => ReactNode;
  /** A person has added one by its address and folder. */
  onAdded: (siteId: string) => void;
  onSetUp: () => void;
};

/** The websites of a hosting by account, those that a person searches for, and what some of them still need. */
export function InventoryWebsites(props: InventoryWebsitesProps) {
  const { hosting, accounts, row, onAdded, onSetUp } = props;
  const t = useT();
  const { data } = useWorkspace();
  const { navigate } = useNavigation();
  const [search, setSearch] = useState('');
  const websites = accounts.flatMap((account) => account.websites);
  // Trimmed and in lower case, as matching compares with lower-case texts. A search of nothing but
  // spaces counts as none.
  const filter = search.trim().toLowerCase();
  /** Nobody has looked what there is: that is no empty account. */
  const isUnseen = !websites.length && !hasHostingInventory(hosting);
  // An account drops out only when matching gives undefined. An empty array is truthy, so an
  // account without websites stays and can say that it is empty.
  const shown = (isUnseen ? [] : accounts).flatMap((account) => {
    const found = matching(account, filter);
    return found ? [{ account, found }] : [];
  });
  // Websites are typed in only once the server has been seen, and only where the source for this
  // hosting is by hand.
  const isByHand = isServerSeen(hosting) && websiteSource(hosting, data).kind === 'by-hand';
  const isAuthorized = isAccountConnected(hosting);
  /** Typed by their address, so that each row says what it needs. */
  const isTyped = addsWebsitesByAddress(hosting) && isServerReady(hosting);
  // Looks for one website that can't be connected and is neither verified nor disabled; a website
  // without a record counts too. The hint is held back where the account is connected, rows speak
  // for themselves or the server refuses.
  const needsReview =
    !isAuthorized &&
    !isTyped &&
    !isServerRefused(hosting) &&
    websites.some(
      ({ canConnect, site }) =>
        !canConnect && site?.status !== 'verified' && site?.status !== 'disabled',
    );
  // Whether an account stands alone is judged by all accounts, not by those left after a search.
  // Otherwise a search that leaves one of three would turn its button into a plain heading.
  return (
    <>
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
          row={row}
        />
      ))}
      {!accounts.length && (
        <p className="text-muted">
          {t(
            isAuthorized
              ? 'websites.HostingInventoryNoWebsitesFoundInThisHosting'
              : 'websites.HostingInventoryConnectThisHostingToDiscoverIts',
          )}
        </p>
      )}
      {accounts.length > 0 && isUnseen && !isByHand && (
        <p className="text-muted">{noWebsiteToAddHint(hosting)}</p>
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
      {isByHand && (
        <AddWebsite
          hostingId={hosting.id}
          onWebsite={onAdded}
          onManageHosting={
            hosting.connection.sitegroundInventory
              ? onSetUp
              : () => navigate('hosting-connection', hosting.id, 'manual')
          }
        />
      )}
    </>
  );
}

/** What an account holds of what is searched for: all of it where the account itself is meant. */
function matching({ name, providerName = '', websites }: InventoryAccount, filter: string) {
  // A blank search is part of any text, so without one each account comes back whole. With
  // "studio", an account named "Studio" keeps even websites whose host names lack the word.
  if (`${name} ${providerName}`.toLowerCase().includes(filter)) return websites;
  const found = websites.filter(({ hostname }) => hostname.toLowerCase().includes(filter));
  // Undefined, not an empty array, tells the caller to leave the account out.
  return found.length ? found : undefined;
}
