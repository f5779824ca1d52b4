/*
 * Shows the screen that belongs to the current route, or a stand-by page while its workspace is
 * not ready. That page tells apart a failure, a workspace still opening, and a person who has none
 * to open.
 */
import { LayoutGrid } from 'lucide-react';
import { Button, Contained, Empty, Failure, Loading, PageTop } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { pageEntry, pageTitle } from '../pages/index.ts';
import { pages } from '../routes/index.ts';
import { useNavigation, useStore, useWindowStore, useWorkspace } from '../window/index.ts';

type PageSwitchProps = { onNewWorkspace: () => void };

/** The page of the route, every one but the conversations. */
export function PageSwitch(props: PageSwitchProps) {
  const { route } = useNavigation();
  const { ready } = useWorkspace();
  const { screen: Screen, needsNoWorkspace } = pageEntry(route.page);
  // Pages that need no workspace pass at once, even for somebody who has none.
  if (!ready && !needsNoWorkspace) return <OpeningWorkspace {...props} />;
  // The key is the first page in the list with this screen. Two pages that share one get the same
  // key and keep its state; a page with another screen gets another key and starts afresh.
  return (
    // Pages with the same screen share its state, too.
    <Contained key={pages.find((page) => pageEntry(page).screen === Screen)}>
      <Screen />
    </Contained>
  );
}

function OpeningWorkspace({ onNewWorkspace }: PageSwitchProps) {
  const t = useT();
  const store = useWindowStore();
  const { error, orgId, workspacesLoaded } = useStore(store);
  const { route } = useNavigation();
  const { data } = useWorkspace();
  // Somebody who was taken out of their only workspace would wait for ever.
  const hasNone = workspacesLoaded && !orgId;
  // At most one of the three shows below the title: a failure hides the other two, and hasNone
  // decides between them.
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-4 p-6">
      <PageTop title={pageTitle(route, data)} />
      <Failure text={error} retry={() => store.retry()} />
      {!error && !hasNone && <Loading>{t('common.AppOpeningWorkspace')}</Loading>}
      {!error && hasNone && (
        <Empty icon={LayoutGrid} text={t('common.WorkbenchChooseOrCreateAWorkspaceTo')}>
          <Button onClick={onNewWorkspace}>{t('common.AppCreateWorkspace')}</Button>
        </Empty>
      )}
    </div>
  );
}
