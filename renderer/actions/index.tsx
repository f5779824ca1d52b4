import { Activity, useEffect, useRef } from 'react';
import { Button, PageTop } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useNavigation, useSelectedWebsite, useWorkspace } from '../window/index.ts';
import { AutoRunSettings } from './auto-run.tsx';
import { scrollerOf } from './row-groups.tsx';
import { TaskList } from './task-list.tsx';
import { TaskPage } from './task-page.tsx';

const OF_WORKSPACE = { list: 'actions', autoRun: 'auto-run' } as const;
const OF_WEBSITE = { list: 'site-actions', autoRun: 'site-auto-run' } as const;
const pagesOf = (page: string) => (page.startsWith('site-') ? OF_WEBSITE : OF_WORKSPACE);

/** The pages "actions", "site-actions", "auto-run" and "site-auto-run". */
export function Actions() {
  const { orgId } = useWorkspace();
  const { route, navigate } = useNavigation();
  const { selectedSiteId } = useSelectedWebsite();
  const pages = pagesOf(route.page);
  const siteId = pages === OF_WEBSITE ? selectedSiteId : undefined;
  const scope = `${orgId} ${siteId}`;
  if (route.page.endsWith('auto-run')) return <AutoRun key={scope} siteId={siteId} />;
  const { section: taskId } = route;
  return (
    <>
      {taskId && (
        <TaskPage key={`${orgId} ${taskId}`} taskId={taskId} onBack={() => navigate(pages.list)} />
      )}
      {/* Whoever comes back from an Action finds the list as they have left it. */}
      <Activity key={scope} mode={taskId ? 'hidden' : 'visible'}>
        <ActionList siteId={siteId} />
      </Activity>
    </>
  );
}

function AutoRun({ siteId }: { siteId: string | undefined }) {
  const t = useT();
  const { route, navigate } = useNavigation();
  const pages = pagesOf(route.page);
  return (
    <div className="mx-auto flex max-w-240 flex-col gap-3 p-6">
      <PageTop
        parent={
          <button type="button" onClick={() => navigate(pages.list)}>
            {t('actions.AgentsBackToActions')}
          </button>
        }
        title={t('common.AppAutoRun')}
        text={t('actions.TaskListAutomaticallyQueueAndRunAgentSuggestions')}
      />
      <AutoRunSettings siteId={siteId} />
    </div>
  );
}

function ActionList({ siteId }: { siteId: string | undefined }) {
  const t = useT();
  const { data } = useWorkspace();
  const { route, navigate } = useNavigation();
  const pages = pagesOf(route.page);
  const page = useRef<HTMLDivElement>(null);
  const left = useRef(0);
  useEffect(() => {
    if (page.current) scrollerOf(page.current)?.scrollTo({ top: left.current });
  }, []);
  function open(id: string) {
    left.current = (page.current && scrollerOf(page.current)?.scrollTop) ?? 0;
    navigate(pages.list, id);
  }
  return (
    <div ref={page} className="mx-auto flex max-w-240 flex-col gap-3 p-6">
      <PageTop
        title={t('common.navigationActions')}
        text={data.sites.find(({ id }) => id === siteId)?.name}
      >
        <Button variant="outline" onClick={() => navigate(pages.autoRun)}>
          {t('actions.AgentsAutoRunSettings')}
        </Button>
      </PageTop>
      <TaskList siteId={siteId} onTask={open} />
    </div>
  );
}
