/*
 * Renders one account of a hosting's inventory: a heading with its count, and below it the
 * websites it was handed, drawn by the caller's row function. An account with several servers gets
 * one group for each, and one with a single server or none gets a plain list. Whether the list is
 * open depends on the caller's isOpen or on the person's own click.
 */
import { type ReactNode, useState } from 'react';
import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import type { InventoryAccount, InventoryWebsite } from './inventory.ts';

type InventoryAccountProps = {
  account: InventoryAccount;
  /** Those that the person has searched for. */
  websites: readonly InventoryWebsite[];
  /** Several accounts stay closed until somebody opens one or searches. */
  isOpen: boolean;
  /**
   * With no other account beside it the name is a plain heading, since there is nothing to fold
   * away.
   */
  isAlone: boolean;
  /**
   * Handed straight to map, and so it has to give each element its own key.
   */
  row: (website: InventoryWebsite) => ReactNode;
};

/** The websites of one account, by the server that they lie on. */
export function InventoryAccountList(props: InventoryAccountProps) {
  const t = useT();
  const { account, websites, isOpen, isAlone, row } = props;
  // Kept apart from isOpen, which wins: a click while a search holds the account open shows its
  // effect only after the search has ended.
  const [wasOpened, setOpened] = useState(false);
  const { name, providerName, servers } = account;
  // Counts the whole account, not the websites that the search left over.
  const count = account.websites.length;
  return (
    <section className="flex flex-col gap-2">
      <header className="flex items-center gap-3">
        <div className="wrap-anywhere me-auto min-w-0">
          {isAlone ? (
            <h2 className="text-strong">{name}</h2>
          ) : (
            <Button
              variant="link"
              className="action-title"
              aria-expanded={isOpen || wasOpened}
              onClick={() => setOpened(!wasOpened)}
            >
              {name}
            </Button>
          )}
          {providerName && providerName !== name && (
            <p className="text-muted text-small">{providerName}</p>
          )}
        </div>
        <span className="whitespace-nowrap text-muted text-small">
          {t('websites.HostingInventoryAccountCount', { count })}
        </span>
      </header>
      {(isOpen || wasOpened) &&
        (servers.length > 1 ? (
          byServer(account, websites).map(({ id, title, found }) => (
            <div key={id}>
              <h4 className="text-muted">{title ?? t('websites.HostingInventoryServer')}</h4>
              {found.length ? (
                <ul className="action-rows">{found.map(row)}</ul>
              ) : (
                <p className="text-muted">
                  {t('websites.HostingInventoryNoWebsitesDiscoveredOnThisServer')}
                </p>
              )}
            </div>
          ))
        ) : websites.length ? (
          <ul className="action-rows">{websites.map(row)}</ul>
        ) : (
          <p className="text-muted">{t('websites.HostingInventoryNoWebsitesFoundInThisAccount')}</p>
        ))}
    </section>
  );

  function byServer({ servers }: InventoryAccount, all: readonly InventoryWebsite[]) {
    const known = new Set(servers.map(({ id }) => id));
    // Websites without a server, or with one that the account doesn't list, would vanish from a
    // grouped view. With servers s1 and s2, a website on s9 ends up here.
    const others = all.filter(({ serverId }) => !serverId || !known.has(serverId));
    // A server without websites keeps its group and gets a hint instead of a list. A legacy
    // server's name is withheld, so that the generic title stands in for it.
    return [
      ...servers.map(({ id, legacy, name }) => ({
        id,
        title: legacy ? undefined : name,
        found: all.filter(({ serverId }) => serverId === id),
      })),
      ...(others.length
        ? [{ id: '', title: t('websites.HostingInventoryOtherWebsites'), found: others }]
        : []),
    ];
  }
}
