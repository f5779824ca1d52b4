/*
 * Builds Google's two lists, Analytics properties and Search Console sites, from the example
 * websites. Accounts are compared as objects, so it takes the very entry of `SERVICE_ACCOUNTS`;
 * any other gets an empty object without the list's key.
 */
import { EXAMPLE_WEBSITES } from '../../shared/example-websites.ts';
import { SERVICE_ACCOUNTS, type ServiceAccount } from './accounts.ts';

const PAGE = 2;

/** Google lists an account's properties in pages; one account looks after the websites, the other has none. */
export function analyticsAccounts(account: ServiceAccount, address: URL) {
  if (account !== SERVICE_ACCOUNTS[0]) return {};
  const start = Number(address.searchParams.get('pageToken') ?? 0);
  const summaries = EXAMPLE_WEBSITES.map(({ name }, index) => ({
    name: `accountSummaries/${700 + index}`,
    account: `accounts/${700 + index}`,
    displayName: name,
    propertySummaries: [
      {
        property: `properties/${345_001 + index}`,
        displayName: `${name} website`,
        propertyType: 'PROPERTY_TYPE_ORDINARY',
        parent: `accounts/${700 + index}`,
      },
    ],
  }));
  // The page token is simply the index to go on from. Five websites would give the tokens 2 and 4,
  // and the third page none, which ends the list.
  const next = start + PAGE;
  return {
    accountSummaries: summaries.slice(start, next),
    ...(next < summaries.length && { nextPageToken: String(next) }),
  };
}

/**
 * A staging site is listed by its address and as unverified, the others as whole domains with an
 * owner.
 */
export const searchConsoleSites = (account: ServiceAccount) =>
  account === SERVICE_ACCOUNTS[0]
    ? {
        siteEntry: EXAMPLE_WEBSITES.map(({ host, stagingOf }) => ({
          siteUrl: stagingOf ? `https://${host}/` : `sc-domain:${host}`,
          permissionLevel: stagingOf ? 'siteUnverifiedUser' : 'siteOwner',
        })),
      }
    : {};
