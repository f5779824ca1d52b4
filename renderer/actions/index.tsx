import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useNavigation, useSelectedWebsite, useWorkspace } from '../window/index.ts';
import { AutoRunSettings } from './auto-run.tsx';
import { TaskList } from './task-list.tsx';
import { TaskPage } from './task-page.tsx';

/** The pages "actions", "site-actions", "auto-run" and "site-auto-run". */
export function Actions() {
  const t = useT();
  const { orgId } = useWorkspace();
  const { route, navigate } = useNavigation();
  const { selectedSiteId } = useSelectedWebsite();
  const ofSite = route.page.startsWith('site-');
  const siteId = ofSite ? selectedSiteId : undefined;
  const isAutoRun = route.page.endsWith('auto-run');
  const list = ofSite ? 'site-actions' : 'actions';
  if (route.section && !isAutoRun)
    return (
      <TaskPage
        key={`${orgId} ${route.section}`}
        taskId={route.section}
        onBack={() => navigate(list)}
      />
    );
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-3 p-6">
      <Button
        variant="ghost"
        size="sm"
        className="self-end"
        onClick={() => navigate(isAutoRun ? list : ofSite ? 'site-auto-run' : 'auto-run')}
      >
        {t(isAutoRun ? 'actions.AgentsBackToActions' : 'actions.AgentsAutoRunSettings')}
      </Button>
      {isAutoRun ? (
        <AutoRunSettings key={`${orgId} ${siteId}`} siteId={siteId} />
      ) : (
        <TaskList key={`${orgId} ${siteId}`} siteId={siteId} onTask={(id) => navigate(list, id)} />
      )}
    </div>
  );
}
