/*
 * Shows a Study's total tokens and active time as a link-like button, which opens a dialog with
 * one line for each turn. The sums come from studyUsage, while the lines are built straight from
 * the run's timings. Tokens and time carry separate marks for being partial, since either can be
 * incomplete without the other. The dialog is mounted only while it is open, so the lines of the
 * turns are not built before then.
 */
import { useState } from 'react';
import type { StudyRun } from '../../shared/cloud/index.ts';
import { formatTokens } from '../chat/index.tsx';
import { Button, Modal } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { studyDuration, studyElapsed, studyUsage } from './study-status.ts';

/** What a Study has used, and each of its turns on demand. */
export function StudyUsageDetails({ run }: { run: StudyRun }) {
  const t = useT();
  const [isOpen, setOpen] = useState(false);
  const { usage, isPartial, activeMs, isActivePartial } = studyUsage(run);
  const partial = t('websites.WebsiteStudyPartial');
  // Stays undefined when there is no usage. Cached input is counted on top of input, so 1200 in,
  // 300 out and 500 cached give 2000.
  const total = usage && usage.inputTokens + usage.outputTokens + usage.cachedInputTokens;
  // Compared with undefined and not by truthiness, so a total of 0 is shown as a number and not as
  // unavailable.
  const tokens =
    total === undefined
      ? t('websites.WebsiteStudyUnavailable')
      : formatTokens(total) + (isPartial ? partial : '');
  return (
    <>
      <Button
        variant="link"
        size="sm"
        className="self-start"
        aria-label={t('websites.WebsiteStudyStudyUsageDetails')}
        onClick={() => setOpen(true)}
      >
        {t('websites.WebsiteStudyTokens')} {tokens} {t('websites.WebsiteStudyActive')}{' '}
        {ownedCopy(studyDuration(activeMs)) + (isActivePartial ? partial : '')}
      </Button>
      {isOpen && (
        <Modal
          title={t('websites.WebsiteStudyStudyUsage')}
          description={`${t('websites.WebsiteStudyElapsed2')} ${ownedCopy(studyElapsed(run))}${t('websites.WebsiteStudyActiveTimeUsesSavedRunningIntervals')}`}
          onClose={() => setOpen(false)}
        >
          <p className="text-muted">
            {t('websites.WebsiteStudyInputExcludesCachedInputClaudeCache')}
          </p>
          <ul aria-label={t('websites.WebsiteStudyStudyUsageByTurn')}>
            {run.timings.map((timing, index) => (
              <li key={timing.turnId}>{turn(timing, index + 1)}</li>
            ))}
          </ul>
        </Modal>
      )}
    </>
  );

  // Builds the line of one turn. The caller passes a number that starts at 1, whereas stage is
  // stored from 0 and raised by one below, so stage 0 reads as 1.
  function turn(timing: StudyRun['timings'][number], number: number) {
    const { stage, model, elapsedMs, completed, metrics } = timing;
    const used = metrics?.usage
      ? t('common.WebsiteStudyInputTemplate41', {
          value1: metrics.usage.inputTokens,
          value2: metrics.usage.outputTokens,
          value3: metrics.usage.cachedInputTokens,
        })
      : t('websites.WebsiteStudyTokensUnavailable');
    const when = `${t('websites.WebsiteStudyStage')} ${stage + 1} ${t('websites.WebsiteStudyTurn')} ${number}`;
    const active = `${t('websites.WebsiteStudyActive')} ${ownedCopy(studyDuration(elapsedMs))}`;
    // A turn counts as whole only when it is completed and its metrics are settled. Missing
    // metrics make it partial too.
    const isPartialTurn = !completed || !metrics?.settled;
    // A turn without a model of its own falls back to the one selected for the run.
    return `${when} · ${model || run.selection.model} ${active}${used}${isPartialTurn ? t('websites.WebsiteStudyPartial2') : ''}`;
  }
}
