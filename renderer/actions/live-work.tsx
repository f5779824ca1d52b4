import { IN_REVIEW, type ListedAction, type WorkflowTask } from '../../shared/cloud/index.ts';
import { WayBack } from '../backups/index.ts';
import { launchConversation } from '../chat/index.tsx';
import { Alert, AlertDescription, Button, Failure, formatDateTime } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { openChat, useOperation, useWorkspace } from '../window/index.ts';
import { canRetry, liveWork } from './task.ts';

const STATES = {
  nothing: 'actions.liveNothing',
  part: 'actions.livePart',
  all: 'actions.liveAll',
} as const;

type Live = NonNullable<ListedAction['live']>;

/** How much of an Action that did not come to its end is on the website, and the way back. */
export function LiveWork({ task }: { task: WorkflowTask }) {
  const t = useT();
  const { data } = useWorkspace();
  const live = liveWork(task);
  // Not everybody sees its staging websites.
  const siteOf = (siteId: string) => data.sites.find(({ id }) => id === siteId);
  const { triedOn, artifact } = task.delivery ?? {};
  // Only files can be looked at there.
  const isLeftThere = task.status === 'declined' && triedOn !== live?.siteId && !artifact;
  const others = triedOn && isLeftThere ? [{ siteId: triedOn }] : (live?.elsewhere ?? []);
  const elsewhere = others.filter(({ siteId }) => siteOf(siteId));
  const unseen = (live?.unseen ?? []).flatMap((id) => siteOf(id) ?? []);
  return (
    <>
      {live && <LiveNow task={task} live={live} />}
      {elsewhere.map((other) => (
        <Alert key={other.siteId} role="note">
          <AlertDescription>
            <LiveSentence task={task} live={{ state: 'all', at: '', ...other }} />
          </AlertDescription>
        </Alert>
      ))}
      {unseen.map(({ id, name }) => (
        <Alert key={id} role="note">
          <AlertDescription>{t('actions.liveUnseen', { website: name })}</AlertDescription>
        </Alert>
      ))}
    </>
  );
}

function LiveNow({ task, live }: { task: WorkflowTask; live: Live }) {
  const t = useT();
  const { data } = useWorkspace();
  const { running, puttingBack, failure, backup, wasLive } = live;
  const website = data.sites.find(({ id }) => id === task.site_id)?.name ?? '';
  return (
    <Alert role="note">
      <AlertDescription className="wrap-anywhere flex flex-col gap-1">
        {!awaitsLook(task) && <LiveSentence task={task} live={live} />}
        {wasLive && <p>{t('actions.liveFormer', { website })}</p>}
        {failure && (
          <p className="text-warn">
            {t('actions.liveDown', { failure })} {canRetry(task) && t('actions.liveRetry')}
          </p>
        )}
        {running && <p>{t(puttingBack ? 'actions.livePuttingBack' : 'actions.liveRunning')}</p>}
        {backup && (
          <WayBack siteId={live.siteId} backup={backup}>
            <BringBack title={task.title} siteId={live.siteId} backup={backup} />
          </WayBack>
        )}
        {!backup && live.state !== 'nothing' && <p>{t('actions.liveNoBackup')}</p>}
      </AlertDescription>
    </Alert>
  );
}

/** What is done and checked needs no word on how far it has come. */
export const awaitsLook = ({ status, live }: Pick<ListedAction, 'status' | 'live'>) =>
  live?.isVerified && IN_REVIEW.includes(status);

interface BringBackProps {
  title: string;
  siteId: string;
  backup: NonNullable<Live['backup']>;
}

/** Has the person's AI undo the Action, in a conversation in which they choose what comes back. */
function BringBack({ title, siteId, backup }: BringBackProps) {
  const t = useT();
  const { orgId } = useWorkspace();
  const { isBusy, failure, operate } = useOperation();
  const begin = () =>
    operate(async () => {
      const about = { title: t('actions.bringBackTitle', { title }).slice(0, 100), siteId };
      const request = t('actions.bringBackRequest', { title, folder: backup.folder });
      openChat(orgId, await launchConversation(orgId, about, request));
    });
  return (
    <>
      <Button variant="outline" size="sm" disabled={isBusy} onClick={begin}>
        {t('actions.bringBack')}
      </Button>
      <Failure text={errorText(failure)} />
    </>
  );
}

type LiveSentenceProps = {
  task: Pick<ListedAction, 'status' | 'site_id' | 'phase' | 'error'>;
  live: Live;
};

/** How much of the work its files on the website have, where the service has looked. */
const FILES = {
  nothing: 'actions.filesNothing',
  part: 'actions.filesPart',
  all: 'actions.filesAll',
} as const;

export function LiveSentence({ task, live }: LiveSentenceProps) {
  const t = useT();
  const { data } = useWorkspace();
  const website = data.sites.find(({ id }) => id === live.siteId)?.name ?? '';
  const sentence = sentenceFor(task, live);
  // What they get now is said below.
  const failure = sentence === 'actions.livePart' && !live.failure ? live.failureThen : undefined;
  return (
    <p>
      {t(sentence, { website, time: formatDateTime(live.at) })}{' '}
      {failure !== undefined &&
        t(failure ? 'actions.livePartDown' : 'actions.livePartSilent', { failure })}
    </p>
  );
}

function sentenceFor(task: LiveSentenceProps['task'], { state, siteId, files, isVerified }: Live) {
  const found = files === 'unknown' ? undefined : files;
  const isOnStaging = siteId !== task.site_id && state !== 'nothing';
  const isLeft = found ? found === 'all' : isOnStaging || state === 'all';
  if (task.status === 'declined' && isLeft)
    return isVerified && !isOnStaging ? 'actions.liveKept' : 'actions.liveDeclined';
  // Who brought them there does not matter. Work that was cut off may have done more than that.
  if (found && state !== 'part') return FILES[found];
  if (files && state === 'nothing') return 'actions.filesUnknown';
  if (isVerified) return 'actions.liveVerified';
  // Whoever has checked it sends it back to be mended, and never lets it wait for another look.
  const hasFailed = state === 'all' && task.error && task.phase !== 'qa';
  return hasFailed ? 'actions.liveFailed' : STATES[state];
}
