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
};

/** Reads the websites of an account anew. */
export function RefreshWebsites({ hosting, own, isBusy }: RefreshWebsitesProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const store = useWindowStore();

  const refresh = () =>
    own.operate(async () => {
      const place = { org: orgId, hosting: hosting.id };
      const { ok, error } = await ask(explorationRequests.begin, { ...place, body: {} });
      if (ok === false) throw new Error(error);
      await store.refresh();
    }, t('websites.HostingInventoryCouldNotCompleteThisActionTry'));

  return (
    <Button variant="outline" size="sm" disabled={isBusy} onClick={refresh}>
      <BusyText
        busy={own.isBusy}
        idle={t('websites.HostingInventoryRefreshWebsites')}
        working={t('websites.HostingInventoryRefreshing')}
      />
    </Button>
  );
}
