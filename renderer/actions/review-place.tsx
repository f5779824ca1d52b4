import {
  canDecline,
  IN_REVIEW,
  type Website,
  type WorkflowTask,
} from '../../shared/cloud/index.ts';
import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';
import { taskNames } from './task.ts';

/** Where somebody looks at an Action's work before they decide about it, by a name that opens the website. */
export function ReviewPlace({ task }: { task: WorkflowTask }) {
  const t = useT();
  const { sites } = useWorkspace().data;
  if (!IN_REVIEW.includes(task.status) || task.error) return null;
  const website = reviewedOn(task, sites);
  return (
    <p className="wrap-anywhere">
      {taskNames(task.status)}
      {website && (
        <>
          {': '}
          <a
            href={website.url}
            target="_blank"
            rel="noreferrer"
            className="text-accent hover:underline"
          >
            {website.name}
          </a>
        </>
      )}
      {!canDecline(task) && <span className="block text-muted">{t('actions.reviewLive')}</span>}
    </p>
  );
}

/** What a conversation has brought to a staging website names no place. */
function reviewedOn({ status, site_id, live, delivery }: WorkflowTask, sites: readonly Website[]) {
  const named = live?.siteId ?? delivery?.targetSiteId;
  if (named) return sites.find(({ id }) => id === named);
  return sites.find(({ id, trellane_site_id }) =>
    status === 'review_staging' ? trellane_site_id === site_id : id === site_id,
  );
}
