import { Button, PageTop } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useNavigation, useSelectedWebsite, useWorkspace } from '../window/index.ts';
import { AutoRunSettings } from './auto-run.tsx';
import { TaskList } from './task-list.tsx';
import { TaskPage } from './task-page.tsx';

/** The pages "actions", "site-actions", "auto-run" and "site-auto-run". */
export function Actions() {
  const t = useT();
  const { orgId, data } = useWorkspace();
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
      {isAutoRun ? (
        <>
          <PageTop
            parent={
              <button type="button" onClick={() => navigate(list)}>
                {t('actions.AgentsBackToActions')}
              </button>
            }
            title={t('common.AppAutoRun')}
            text={t('actions.TaskListAutomaticallyQueueAndRunAgentSuggestions')}
          />
          <AutoRunSettings key={`${orgId} ${siteId}`} siteId={siteId} />
        </>
      ) : (
        <>
          <PageTop
            title={t('common.navigationActions')}
            text={data.sites.find(({ id }) => id === siteId)?.name}
          >
            <Button
              variant="outline"
              onClick={() => navigate(ofSite ? 'site-auto-run' : 'auto-run')}
            >
              {t('actions.AgentsAutoRunSettings')}
            </Button>
          </PageTop>
          <TaskList
            key={`${orgId} ${siteId}`}
            siteId={siteId}
            onTask={(id) => navigate(list, id)}
          />
        </>
      )}
    </div>
  );
}
