import { CircleAlert } from 'lucide-react';
import { useEffect } from 'react';
import { type ClosedWebsite, copyRequests } from '../../shared/cloud/index.ts';
import { asActionsChange, ask, useRemote } from '../cloud/index.ts';
import { Button, Failure } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { useNavigation, useOperation, useWorkspace } from '../window/index.ts';

const LOOK_EVERY = 3000;

/** Says on every page which websites a restore keeps closed for visitors, until they are open. */
export function ClosedWebsites() {
  const { orgId, data } = useWorkspace();
  const { route } = useNavigation();
  const { value, reload } = useRemote(
    copyRequests.closedByRestore,
    { org: orgId },
    asActionsChange,
  );
  const closed = value?.websites ?? [];
  const isWatching = closed.length > 0;
  useEffect(() => {
    if (!isWatching) return;
    const looking = setInterval(reload, LOOK_EVERY);
    return () => clearInterval(looking);
  }, [isWatching, reload]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: whoever opens a page reads how it is now
  useEffect(() => {
    reload();
  }, [route, reload]);
  return closed.map((website) => {
    const site = data.sites.find(({ id }) => id === website.id);
    return site && <ClosedWebsiteNote key={site.id} {...{ orgId, site, website, reload }} />;
  });
}

interface ClosedWebsiteNoteProps {
  orgId: string;
  site: { id: string; name: string };
  website: ClosedWebsite;
  reload: () => Promise<unknown>;
}

function ClosedWebsiteNote({ orgId, site, website, reload }: ClosedWebsiteNoteProps) {
  const t = useT();
  const { isBusy, failure, operate } = useOperation();
  const putBack = () =>
    operate(async () => {
      await ask(copyRequests.putBack, { org: orgId, site: site.id });
      await reload();
    });
  return (
    <div role="status" className="notice-bar">
      <CircleAlert />
      <div className="min-w-0 flex-1">
        {t(sentenceOf(website), { website: site.name })}
        <Failure text={errorText(failure)} />
      </div>
      {website.isStuck && (
        <Button variant="outline" size="sm" disabled={isBusy} onClick={putBack}>
          {t('websites.restorePutBack')}
        </Button>
      )}
    </div>
  );
}

function sentenceOf({ isCutOff, isStuck, isDiskFull }: ClosedWebsite) {
  if (isDiskFull) return 'websites.restoreDiskFull';
  if (isStuck) return 'websites.restoreClosed';
  return isCutOff ? 'websites.restoreOpensItself' : 'websites.restoreUnderWay';
}
