import type { ListedAction } from '../../shared/cloud/index.ts';
import { WayBack } from '../backups/index.ts';
import { Alert, AlertDescription, formatDateTime } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useWorkspace } from '../window/index.ts';
import { liveWork } from './task.ts';

const STATES = {
  nothing: 'actions.liveNothing',
  part: 'actions.livePart',
  all: 'actions.liveAll',
} as const;

type Live = NonNullable<ListedAction['live']>;

/** How much of an Action that did not come to its end is on the website, and the way back. */
export function LiveWork({ task }: { task: ListedAction }) {
  const t = useT();
  const live = liveWork(task);
  if (!live) return null;
  const { running, puttingBack, failure, backup } = live;
  return (
    <Alert role="note">
      <AlertDescription className="wrap-anywhere flex flex-col gap-1">
        <LiveSentence task={task} live={live} />
        {failure && <p className="text-warn">{t('actions.liveDown', { failure })}</p>}
        {running && <p>{t(puttingBack ? 'actions.livePuttingBack' : 'actions.liveRunning')}</p>}
        {backup && <WayBack backup={backup} />}
      </AlertDescription>
    </Alert>
  );
}

type LiveSentenceProps = { task: Pick<ListedAction, 'status' | 'site_id'>; live: Live };

export function LiveSentence({ task, live: { state, siteId, at } }: LiveSentenceProps) {
  const t = useT();
  const { data } = useWorkspace();
  const website = data.sites.find(({ id }) => id === siteId)?.name ?? '';
  const isLeftOnStaging = task.status === 'declined' && siteId !== task.site_id;
  const text = isLeftOnStaging && state !== 'nothing' ? 'actions.liveDeclined' : STATES[state];
  return <p>{t(text, { website, time: formatDateTime(at) })}</p>;
}
