/*
 * Draws the steps of a connection as an ordered list, each with an icon for its status, its
 * translated label and, where given, a count. It decides nothing itself: the status of each step
 * picks its look from one table.
 */
import { Circle, CircleAlert, CircleCheck, CirclePause, LoaderCircle } from 'lucide-react';
import type { LabelKey } from '../../shared/texts/index.ts';
import { useT } from '../language/index.ts';
import type { Step } from './run-steps.ts';

/**
 * The Record type demands an entry for every status, so a new status does not compile until it has
 * a mark. The label becomes the accessible name of the icon.
 */
const MARKS: Record<Step['status'], { icon: typeof Circle; label: LabelKey; look: string }> = {
  done: { icon: CircleCheck, label: 'websites.HostingConnectorComplete', look: 'text-ok' },
  failed: { icon: CircleAlert, label: 'connections.stepFailed', look: 'text-danger' },
  waiting: {
    icon: CirclePause,
    label: 'websites.HostingConnectorWaitingForYourChoice',
    look: 'text-warn',
  },
  running: {
    icon: LoaderCircle,
    label: 'websites.HostingConnectorInProgress',
    look: 'animate-spin text-accent',
  },
  pending: { icon: Circle, label: 'websites.HostingConnectorPending', look: 'text-faint' },
};

/** The way of a connection, one line a step. */
export function ConnectionStepList({ steps }: { steps: readonly Step[] }) {
  const t = useT();
  // Labels serve as keys, so no two steps of a list may share one. Failed, waiting and running
  // steps are marked as current for screen readers.
  return (
    <ol className="flex flex-col gap-2">
      {steps.map(({ label, status, count }) => {
        const { icon: Icon, label: meaning, look } = MARKS[status];
        return (
          <li
            key={label}
            aria-current={status === 'done' || status === 'pending' ? undefined : 'step'}
            data-complete={status === 'done' || undefined}
            className={`flex items-center gap-2 ${status === 'pending' ? 'text-muted' : ''}`}
          >
            <Icon role="img" aria-label={t(meaning)} className={`size-4 shrink-0 ${look}`} />
            <span>
              {t(label)}
              {count && ` · ${t('connections.stepCount', count)}`}
            </span>
          </li>
        );
      })}
    </ol>
  );
}
