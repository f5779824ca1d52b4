/*
 * Shows which template version a website's context follows and lets the person start or cancel an
 * upgrade run by their chosen AI. `useRemote` supplies the versions and `useContextUpgrade` the
 * state of the run. When a run ends, the hook calls back here: the status is read anew, the store
 * is refreshed, and the outcome is then judged from that new status and not from the run itself.
 */
import { useState } from 'react';
import { contextTemplateRequests } from '../../shared/cloud/index.ts';
import { useRemote } from '../cloud/index.ts';
import { Button, Failure, Loading, Section, WithAi } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useAi, useWindowStore } from '../window/index.ts';
import { useContextUpgrade } from './use-context-upgrade.ts';

/** The template that a website's context follows, and the way to a newer one. */
export function WebsiteContextUpgrade({ orgId, siteId }: { orgId: string; siteId: string }) {
  const t = useT();
  const { selection } = useAi();
  const store = useWindowStore();
  const place = { org: orgId, site: siteId };
  const { value: status, error: unread, reload } = useRemote(contextTemplateRequests.status, place);
  // Belongs to this mount: an upgrade that ends while the page is closed brings no success message
  // on return.
  const [hasEnded, setEnded] = useState(false);
  const { isRunning, failure, start, cancel } = useContextUpgrade(orgId, siteId, async () => {
    const next = await reload();
    // Not refreshed when the reload brought no status.
    if (next) store.refresh();
    // Set after the reload, and for a failed or canceled run as well, so it says nothing about
    // success.
    setEnded(true);
  });
  // Success is an ended run after which no newer version is available. After a failed run
  // `available` is still true, and the message stays away.
  const isDone = hasEnded && !isRunning && status?.available === false;

  function upgrade() {
    // The button is hidden or disabled in these cases too; the check here also narrows `selection`
    // for `start`.
    if (!selection || !status?.canUpgrade) return;
    setEnded(false);
    start(selection);
  }

  const mayUpgrade = status?.available && status.canUpgrade && !isRunning;
  // An upgrade needs both a chosen AI and the bridge. If either is missing, the button is disabled
  // and a hint stands below it.
  const isReady = selection !== undefined && window.trellane !== undefined;
  if (!status) return <Failure text={unread} retry={reload} />;
  return (
    <Section
      aria-label={t('websites.WebsiteContextUpgradeContextVersion')}
      title={t('websites.WebsiteContextUpgradeContextVersion')}
      aria-busy={isRunning}
      className="source-card"
    >
      <p>
        {status.appliedVersion
          ? t('common.WebsiteContextUpgradeVersionTemplate36', { value1: status.appliedVersion })
          : t('websites.WebsiteContextUpgradeExistingWebsiteContext')}
        {status.available
          ? t('common.WebsiteContextUpgradeVersionTemplate37', { value1: status.availableVersion })
          : t('websites.WebsiteContextUpgradeUpToDate')}
      </p>
      {mayUpgrade && (
        <WithAi>
          <Button size="sm" disabled={!isReady} onClick={upgrade}>
            {t('websites.WebsiteContextUpgradeUpgradeContext')}
          </Button>
          {!isReady && (
            <p className="text-muted">
              {t('websites.WebsiteContextUpgradeChooseYourConnectedAIInThe')}
            </p>
          )}
        </WithAi>
      )}
      {isRunning && (
        <>
          <Loading>{t('websites.WebsiteContextUpgradeYourAIIsReviewingTheTemplate')}</Loading>
          <Button size="sm" variant="outline" onClick={cancel}>
            {t('websites.WebsiteContextUpgradeCancelUpgrade')}
          </Button>
        </>
      )}
      {isDone && <p role="status">{ownedCopy('Website context upgraded.')}</p>}
      <Failure text={unread} retry={reload} />
      {failure !== undefined && !isRunning && status.available && (
        <Failure
          text={failure || t('websites.WebsiteContextUpgradeContextUpgradeCouldNotFinishCheck')}
        />
      )}
    </Section>
  );
}
