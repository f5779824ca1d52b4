/*
 * Draws one website of an inventory with its facts on the left and a single control on the right.
 * The row explains problems in words, while Control picks the one badge, button or text that fits
 * the website's state. Both work from the same props and keep no state; clicks go back to the
 * caller through onOpen, onConnect and onSetUp.
 */
import type { ReactNode } from 'react';
import { Badge, BusyText, Button } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { healthBadgeVariant, healthLabel, type WebsiteHealth } from '../websites/index.ts';
import type { InventoryWebsite } from './inventory.ts';

export type InventoryRowProps = {
  website: InventoryWebsite;
  /**
   * Undefined leaves out the badge, and a verified website then falls through to the later choices
   * of Control.
   */
  health: WebsiteHealth | undefined;
  /** Its server doesn't let Trellane in. */
  isRefused: boolean;
  /**
   * Disables the connect button, while isConnecting merely changes its words.
   */
  isBusy: boolean;
  isConnecting: boolean;
  /** Why it could not be connected just now. */
  failure: ReactNode;
  onOpen: (siteId: string) => void;
  onConnect: (website: InventoryWebsite) => void;
  /** Leads to the hosting's own connection. */
  onSetUp: () => void;
};

/** One website of a hosting: how it stands, or what brings it into the workspace. */
export function InventoryRow(props: InventoryRowProps) {
  const t = useT();
  const { hostname, sitePath, inferredAddress, site } = props.website;
  const byPassword = site?.status === 'verified' && site.verification.serverAccess === 'password';
  // Where the server refuses access, the website's own last error is not shown.
  const isLost = site?.status === 'not-connected' && !props.isRefused;
  // Shown only when the caller passes no failure, which is the newer news.
  const problem = isLost && site.last_check_error;
  return (
    <li>
      <div className="min-w-0">
        <p className="truncate text-strong">{hostname}</p>
        {sitePath && <p className="truncate text-muted text-small">{sitePath}</p>}
        {inferredAddress && !site && (
          <p className="text-muted text-small">
            {t('websites.HostingInventoryAddressInferredFromFolderConnectionNot')}
          </p>
        )}
        {props.failure ||
          (problem && <p className="text-muted text-small">{errorText(problem)}</p>)}
        {byPassword && (
          <p className="text-muted text-small">
            {t('websites.HostingInventoryConnectsWithAnSshPassword')}
          </p>
        )}
      </div>
      <Control {...props} />
    </li>
  );
}

/**
 * The first condition that fits wins, so their order is the rule: disabled, in need of review,
 * verified, connectable, awaiting its server, and at last not connected.
 */
function Control(props: InventoryRowProps) {
  const t = useT();
  const { website, health, isRefused, isBusy, isConnecting } = props;
  const { onOpen, onConnect, onSetUp } = props;
  const { site, rootChanged, canConnect, browserTarget, hostname } = website;
  const state = health && (
    <Badge variant={healthBadgeVariant(health)}>{healthLabel(health.label)}</Badge>
  );
  // Nothing is offered for a disabled website, even if it could be connected.
  if (site?.status === 'disabled') return state;
  // A person says which website it is, or where it lies.
  const isStranger = site?.verification.otherAddress !== undefined;
  // Narrower than in the row: a lost website that can be connected again, or set up through the
  // browser, gets that nearer button instead of a review.
  const isLost = site?.status === 'not-connected' && !isRefused && !canConnect && !browserTarget;
  // Comes before the connect button, because a website whose files moved or that answers as
  // another one needs a person's decision. The record is required, as its id is what gets opened.
  if (site && (rootChanged || isStranger || isLost))
    return (
      <Button variant="outline" size="sm" onClick={() => onOpen(site.id)}>
        {t('websites.HostingInventoryReviewConnection')}
      </Button>
    );
  if (site?.status === 'verified' && state) return state;
  if (canConnect)
    return (
      <Button
        variant="outline"
        size="sm"
        aria-label={t('common.HostingInventoryConnectTemplate15', { value1: hostname })}
        disabled={isBusy}
        onClick={() => onConnect(website)}
      >
        <BusyText
          busy={isConnecting}
          idle={t('websites.HostingInventoryConnectWebsite')}
          working={t('websites.HostingInventoryConnecting')}
        />
      </Button>
    );
  // Reached when the website is known from the browser but can't be connected yet, so the button
  // leads to the server's setup and not to the website.
  if (browserTarget)
    return (
      <Button variant="outline" size="sm" onClick={onSetUp}>
        {t('websites.HostingInventorySetUpServer')}
      </Button>
    );
  return <span className="text-muted">{t('websites.HostingInventoryNotConnected')}</span>;
}
