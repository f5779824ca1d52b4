/*
 * A button that has the cloud explore a hosting again and then brings the window's store up to
 * date. The work runs inside the operation handed in by the parent, so a failure is thrown into
 * that operation, while success is told through onNotice.
 */
import { useState } from 'react';
import { explorationRequests, type Hosting } from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';
import { BusyText, Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { type useOperation, useWindowStore, useWorkspace } from '../window/index.ts';

type RefreshWebsitesProps = {
  hosting: Hosting;
  isBusy: boolean;
  /** The list's own, so that it does one thing at a time. */
  own: ReturnType<typeof useOperation>;
  onNotice: (sentence: string) => void;
};

/** Reads the websites of an account anew. */
export function RefreshWebsites({ hosting, own, isBusy, onNotice }: RefreshWebsitesProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const store = useWindowStore();
  const [isRefreshing, setRefreshing] = useState(false);

  const refresh = () =>
    own.operate(async () => {
      // Clears the notice of an earlier run, which would otherwise stand beside this one's
      // outcome.
      onNotice('');
      setRefreshing(true);
      const place = { org: orgId, hosting: hosting.id };
      const { ok, error } = await ask(explorationRequests.begin, {
        ...place,
        body: { byAgent: false },
      }).finally(() => setRefreshing(false));
      // The store is refreshed before the answer is judged, so it is up to date after a failed
      // exploration too.
      await store.refresh();
      // Only an explicit false is a failure; an answer without ok passes. An empty error text
      // falls back to the general sentence.
      if (ok === false)
        throw new Error(error || t('websites.HostingInventoryTheConnectionCouldNotBeVerified'));
      onNotice(t('common.stateWebsiteListRefreshed'));
    }, t('websites.HostingInventoryCouldNotCompleteThisActionTry'));

  return (
    <Button variant="outline" size="sm" disabled={isBusy} onClick={refresh}>
      <BusyText
        busy={isRefreshing}
        idle={t('websites.HostingInventoryRefreshWebsites')}
        working={t('websites.HostingInventoryRefreshing')}
      />
    </Button>
  );
}
