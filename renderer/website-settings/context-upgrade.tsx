import { useEffect, useRef, useState } from 'react';
import { contextTemplateRequests } from '../../shared/cloud/index.ts';
import { useRemote } from '../cloud/index.ts';
import { Button, Failure, Loading, Section, WithAi } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useAi, useOperation, useWindowStore } from '../window/index.ts';

/** The template that a website's context follows, and the way to a newer one. */
export function WebsiteContextUpgrade({ orgId, siteId }: { orgId: string; siteId: string }) {
  const t = useT();
  const { selection } = useAi();
  const store = useWindowStore();
  const place = { org: orgId, site: siteId };
  const { value: status, error: unread, reload } = useRemote(contextTemplateRequests.status, place);
  const [isDone, setDone] = useState(false);
  const { isBusy: isRunning, failure, operate } = useOperation();
  const run = useRef<string>(undefined);
  // Nobody would see how it ends.
  useEffect(() => () => void (run.current && window.trellane?.cancel(run.current)), []);

  const upgrade = () =>
    operate(async () => {
      const bridge = window.trellane;
      if (!selection || !bridge || !status?.canUpgrade) return;
      const runId = crypto.randomUUID();
      run.current = runId;
      setDone(false);
      const [ended] = await Promise.allSettled([
        bridge.contextUpgrade({ runId, orgId, siteId, selection }),
      ]);
      const next = await reload();
      run.current = undefined;
      if (next) store.refresh();
      if (next && !next.available) setDone(true);
      else if (ended.status === 'rejected') throw ended.reason;
    }, t('websites.WebsiteContextUpgradeContextUpgradeCouldNotFinishCheck'));

  const mayUpgrade = status?.available && status.canUpgrade && !isRunning;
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
          <Button
            size="sm"
            variant="outline"
            onClick={() => run.current && window.trellane?.cancel(run.current)}
          >
            {t('websites.WebsiteContextUpgradeCancelUpgrade')}
          </Button>
        </>
      )}
      {isDone && <p role="status">{ownedCopy('Website context upgraded.')}</p>}
      <Failure text={unread} retry={reload} />
      <Failure text={failure} />
    </Section>
  );
}
