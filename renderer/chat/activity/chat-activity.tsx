import { CircleAlert, Sparkles } from 'lucide-react';
import { useEffect, useId, useState } from 'react';
import type { ToolStep } from '../../../shared/cloud/index.ts';
import type { TokenUsage } from '../../../shared/runs/index.ts';
import {
  Dialog,
  DialogContent,
  DialogHeader,
  DialogTitle,
  DialogTrigger,
} from '../../kit/index.ts';
import { ownedCopy, useT } from '../../language/index.ts';
import {
  type ActivityStatus,
  activitySummary,
  formatElapsed,
  formatTokens,
  problemsOf,
  progressLabel,
  progressOf,
  toolLabel,
} from './summary.ts';

type ChatActivityProps = {
  status: ActivityStatus;
  startedAt: number | undefined;
  endedAt: number | undefined;
  steps: readonly ToolStep[];
  usage: TokenUsage | undefined;
};

/** What the AI is doing, or how its reply ended, in one line; the line opens what is worth telling. */
export function ChatActivity(props: ChatActivityProps) {
  const t = useT();
  const { status, steps } = props;
  const id = useId();
  const hasDetails = progressOf(steps).length > 0 || problemsOf(steps).length > 0;
  return (
    <div className="activity" data-status={status}>
      <Summary id={id} {...props} />
      {hasDetails && (
        <Dialog>
          {/* It lies over the line: a screen reader tells nothing of what changes within a button. */}
          <DialogTrigger aria-labelledby={`${id} ${id}-details`}>
            <span id={`${id}-details`} className="sr-only">
              {t('chat.ChatActivityDetails')}
            </span>
          </DialogTrigger>
          <DialogContent aria-describedby={undefined}>
            <DialogHeader>
              <DialogTitle>{t('chat.ActivityDetailsTitle')}</DialogTitle>
            </DialogHeader>
            <Details steps={steps} />
          </DialogContent>
        </Dialog>
      )}
    </div>
  );
}

type SummaryProps = ChatActivityProps & { id: string };

function Summary({ id, status, startedAt, endedAt, steps, usage }: SummaryProps) {
  const t = useT();
  const now = useClock(status === 'working' && startedAt !== undefined);
  const end = status === 'working' ? now : endedAt;
  const elapsed = startedAt !== undefined && end !== undefined ? end - startedAt : -1;
  const tokens = usage?.outputTokens ?? 0;
  return (
    <>
      {status === 'working' && <Sparkles className="animate-pulse" />}
      {status === 'failed' && <CircleAlert />}
      <span id={id} role="status" className="min-w-0 truncate">
        {activitySummary(status, steps)}
      </span>
      {elapsed >= 0 && (
        <span role="timer" aria-label={t('chat.ChatActivityElapsedTime')} className="shrink-0">
          · {formatElapsed(elapsed)}
        </span>
      )}
      {tokens > 0 && (
        // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the short count is read out in full
        <span
          aria-label={t('common.writtenTokens', { tokens: formatTokens(tokens) })}
          className="shrink-0"
        >
          · {formatTokens(tokens)} {t('chat.ChatActivityTokens')}
        </span>
      )}
    </>
  );
}

function useClock(isTicking: boolean) {
  const [now, setNow] = useState(Date.now);
  useEffect(() => {
    if (!isTicking) return;
    const timer = setInterval(() => setNow(Date.now()), 1000);
    return () => clearInterval(timer);
  }, [isTicking]);
  return now;
}

function Details({ steps }: { steps: readonly ToolStep[] }) {
  const t = useT();
  const progress = progressOf(steps);
  const problems = problemsOf(steps);
  return (
    <>
      {progress.length > 0 && (
        <section className="flex flex-col gap-2">
          <h3 className="text-muted text-small">{t('chat.ActivityUpdates')}</h3>
          <ol className="flex flex-col gap-2">
            {progress.map(({ kind, message }, index) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: notes are only added
              <li key={index}>
                <span className="text-muted">{progressLabel(kind)}</span> {message}
              </li>
            ))}
          </ol>
        </section>
      )}
      {problems.length > 0 && (
        <section className="flex flex-col gap-2">
          <h3 className="text-muted text-small">{t('chat.ActivityProblems')}</h3>
          <ul className="flex flex-col gap-2">
            {problems.map(({ step, count }) => (
              <li key={step.id}>
                {toolLabel(step.name)} · {ownedCopy('Failed')}
                {count > 1 && ` ×${count}`}
                {step.website && <span className="text-muted"> {step.website}</span>}
                {step.resultSummary && <p className="text-muted">{step.resultSummary}</p>}
              </li>
            ))}
          </ul>
        </section>
      )}
    </>
  );
}
