/*
 * Shows how far a Study run has come, together with its records, model, elapsed time and usage.
 * Known document coverage takes precedence: it sets the percentage and the bar and replaces the
 * list of stages with the list of documents. Without it, the run's stage number is measured
 * against the stages in `progress`. Runs that stopped short get a closing explanation in either
 * case.
 */
import { Circle, CircleCheck, LoaderCircle } from 'lucide-react';
import type { StudyProgress, StudyRun } from '../../shared/cloud/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { DocumentCoverage } from './document-coverage.tsx';
import { ProgressBar } from './progress-bar.tsx';
import { coverageOf, documentationPercent, studyElapsed } from './study-status.ts';
import { StudyUsageDetails } from './study-usage-details.tsx';

/**
 * The states in which a run has stopped without completing. They bring up the closing note, and a
 * second one if the run cannot be resumed.
 */
const PAUSED: readonly StudyRun['status'][] = ['interrupted', 'canceled', 'incomplete'];

/** A Study that the service carries out, stage by stage. */
export function CloudRun({ run, progress }: { run: StudyRun; progress: StudyProgress }) {
  const t = useT();
  const { stages } = progress;
  const coverage = coverageOf(progress);
  const total = stages.length;
  // Kept between 0 and the number of stages, so neither the bar nor the count can leave its range.
  // At the upper end `current` is `undefined`, and the line naming the stage is left out.
  const done = Math.min(Math.max(run.stage, 0), total);
  const current = stages[done];
  const isRunning = run.status === 'running';
  // Stages are given to one decimal: 1 of 3 becomes 333 after rounding, then 33.3. With no stages
  // the result is 0, which avoids dividing by zero.
  const percent = coverage
    ? documentationPercent(coverage)
    : total
      ? Math.round((done / total) * 1000) / 10
      : 0;
  return (
    <>
      <p role="status">
        {coverage
          ? t('websites.documentCoverage', { percent })
          : t('websites.stageProgress', { percent, done, total })}
      </p>
      <ProgressBar
        label={t('websites.WebsiteStudyResearchStagesCompleted')}
        value={coverage ? percent : done}
        max={coverage ? 100 : total || 1}
      />
      {!coverage && isRunning && current && (
        <p>
          {t('websites.WebsiteStudyStage')} {done + 1} {t('websites.WebsiteStudyOf')} {total}:{' '}
          {ownedCopy(current)}
        </p>
      )}
      <p className="text-muted">
        {run.evidence_count} {t('websites.WebsiteStudyRecordsCollected')}
      </p>
      <p className="text-muted">
        {run.selection.model} {t('websites.WebsiteStudyElapsed')} {ownedCopy(studyElapsed(run))}
      </p>
      <StudyUsageDetails run={run} />
      {coverage ? (
        <>
          <DocumentCoverage coverage={coverage} />
          {run.activity && <p>{run.activity}</p>}
        </>
      ) : (
        <ol aria-label={t('websites.WebsiteStudyResearchStages')} className="flex flex-col gap-1">
          {stages.map((stage, index) => (
            <Stage
              key={stage}
              name={stage}
              state={index < run.stage ? 'done' : index === run.stage && isRunning ? 'now' : 'next'}
            />
          ))}
        </ol>
      )}
      {!run.resumable && PAUSED.includes(run.status) && (
        <p>{t('websites.WebsiteStudyTheResearchMethodChangedStartA')}</p>
      )}
      {PAUSED.includes(run.status) && (
        <p>
          {t(
            run.status === 'incomplete'
              ? 'websites.WebsiteStudyReviewFoundGapsPreviouslyAcceptedDocumentation'
              : 'websites.WebsiteStudyStudyPausedSavedDocumentsEvidenceAnd',
          )}
        </p>
      )}
    </>
  );
}

/**
 * The label is read out as the icon's name, since the state is otherwise told only by shape and
 * colour.
 */
const STAGES = {
  done: { icon: CircleCheck, label: 'websites.WebsiteStudyComplete', look: 'text-ok' },
  now: {
    icon: LoaderCircle,
    label: 'websites.WebsiteStudyInProgress',
    look: 'animate-spin text-accent',
  },
  next: { icon: Circle, label: 'websites.WebsiteStudyPending', look: 'text-faint' },
} as const;

/**
 * The caller derives `state` from the run's stage number. At stage 2, the stages at index 0 and 1
 * are done, and index 2 is `now` while the run is running but `next` once it has stopped.
 */
function Stage({ name, state }: { name: string; state: keyof typeof STAGES }) {
  const t = useT();
  const { icon: Icon, label, look } = STAGES[state];
  return (
    <li aria-current={state === 'now' ? 'step' : undefined} className="flex items-center gap-2">
      <Icon role="img" aria-label={t(label)} className={`size-4 ${look}`} />
      {ownedCopy(name)}
    </li>
  );
}
