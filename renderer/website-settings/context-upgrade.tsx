import { useEffect, useRef, useState } from 'react';
import { type AnswerOf, contextTemplateRequests } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { Button, Failure, Loading, Section } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useAi, useLoad, useWindowStore } from '../window/index.ts';

type Status = AnswerOf<typeof contextTemplateRequests.status>;

/** The template that a website's context follows, and the way to a newer one. */
export function WebsiteContextUpgrade({ orgId, siteId }: { orgId: string; siteId: string }) {
  const t = useT();
  const { selection } = useAi();
  const store = useWindowStore();
  const [status, setStatus] = useState<Status>();
  const [unread, setUnread] = useState('');
  const [error, setError] = useState('');
  const [isDone, setDone] = useState(false);
  const [isRunning, setRunning] = useState(false);
  const run = useRef<string>(undefined);
  const read = () => ask(contextTemplateRequests.status, { org: orgId, site: siteId });

  async function load(isWanted = () => true) {
    try {
      const next = await read();
      if (!isWanted()) return;
      setStatus(next);
      setUnread('');
    } catch (failure) {
      const { message } = failure as Error;
      if (isWanted())
        setUnread(message || t('websites.WebsiteContextUpgradeContextVersionIsUnavailable'));
    }
  }
  useLoad(load, `${orgId}:${siteId}`);
  // Nobody would see how it ends.
  useEffect(() => () => void (run.current && window.trellane?.cancel(run.current)), []);

  async function upgrade() {
    const bridge = window.trellane;
    if (run.current || !selection || !bridge || !status?.canUpgrade) return;
    const runId = crypto.randomUUID();
    run.current = runId;
    setRunning(true);
    setError('');
    setDone(false);
    await bridge.contextUpgrade({ runId, orgId, siteId, selection }).catch((failure: Error) => {
      setError(
        failure.message || t('websites.WebsiteContextUpgradeContextUpgradeCouldNotFinishCheck'),
      );
    });
    const next = await read().catch(() => undefined);
    if (next) {
      setStatus(next);
      if (!next.available) {
        setError('');
        setDone(true);
      }
      store.refresh();
    }
    run.current = undefined;
    setRunning(false);
  }

  const mayUpgrade = status?.available && status.canUpgrade && !isRunning;
  const isReady = selection !== undefined && window.trellane !== undefined;
  if (!status) return <Failure text={unread} retry={() => load()} />;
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
        <Button size="sm" disabled={!isReady} onClick={upgrade}>
          {t('websites.WebsiteContextUpgradeUpgradeContext')}
        </Button>
      )}
      {mayUpgrade && !isReady && (
        <p className="text-muted">
          {t('websites.WebsiteContextUpgradeChooseYourConnectedAIInThe')}
        </p>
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
      <Failure text={unread} retry={() => load()} />
      <Failure text={error} />
    </Section>
  );
}
