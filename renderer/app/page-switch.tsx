import { Button, Contained } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { pageEntry } from '../pages/index.ts';
import { pages } from '../routes/index.ts';
import { useNavigation, useStore, useWindowStore, useWorkspace } from '../window/index.ts';

/** The page of the route, every one but the conversations. */
export function PageSwitch() {
  const { route } = useNavigation();
  const { ready } = useWorkspace();
  const { screen: Screen, needsNoWorkspace } = pageEntry(route.page);
  if (!ready && !needsNoWorkspace) return <OpeningWorkspace />;
  return (
    // Pages with the same screen share its state, too.
    <Contained key={pages.find((page) => pageEntry(page).screen === Screen)}>
      <Screen />
    </Contained>
  );
}

function OpeningWorkspace() {
  const t = useT();
  const store = useWindowStore();
  const { error, orgId, workspacesLoaded } = useStore(store);
  // Somebody who was taken out of their only workspace would wait for ever.
  const hasNone = workspacesLoaded && !orgId;
  return (
    <div
      role="status"
      className="flex h-full flex-col items-center justify-center gap-3 text-muted"
    >
      {error
        ? errorText(error)
        : t(hasNone ? 'common.WorkbenchChooseOrCreateAWorkspaceTo' : 'common.AppOpeningWorkspace')}
      {error && (
        <Button variant="outline" onClick={() => store.retry()}>
          {t('common.AppTryAgain')}
        </Button>
      )}
    </div>
  );
}
