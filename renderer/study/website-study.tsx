/*
 * Renders the state of a website's Study and the one set of actions that fits it. useStudy
 * supplies polled progress and the local conversation, from which WebsiteStudy derives a badge,
 * the coverage, an earlier cloud run and whether everything is complete. Controls then goes
 * through the reasons why nothing can be started, in a fixed order, and offers the model choice
 * and the start buttons only when none applies. A start travels back through useStudy, whose next
 * state redraws both. The setup of a website uses the same component with fewer choices.
 */
import { CircleCheck } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import type { StudyProgress, Website } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { Badge, Button, Failure, formatDate, Loading, SelectField, WithAi } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { websiteBadge } from '../websites/index.ts';
import {
  PrimaryAction,
  useAi,
  useNavigation,
  useOperation,
  useWorkspace,
} from '../window/index.ts';
import { CloudRun } from './cloud-run.tsx';
import { DocumentCoverage } from './document-coverage.tsx';
import { ProgressBar } from './progress-bar.tsx';
import {
  coverageOf,
  documentationPercent,
  isAccepted,
  isFullyStudied,
  nativeDepth,
  studyStatusLabel,
} from './study-status.ts';
import { type Study, useStudy } from './use-study.ts';

/** What a Study finds out about a website. */
export const STUDIED_PARTS = [
  'onboarding.pagesStatus',
  'onboarding.designStatus',
  'onboarding.pluginsStatus',
] as const satisfies LabelKey[];

interface WebsiteStudyProps {
  site: Website;
  /** One step of the website's setup, which asks for less. */
  isSetup?: boolean;
  /** Told whether all documents of the website are there, and nothing until it is known. */
  onReady?: (isReady: boolean | undefined) => void;
}

/** What the person's AI has found out about a website, and the way to have it find out more. */
export function WebsiteStudy({ site, isSetup = false, onReady }: WebsiteStudyProps) {
  const t = useT();
  const study = useStudy(site, isSetup);
  const { progress, conversation, isStarting, isRunning, unread, failure } = study;
  // Undefined both before the first successful read and when the progress has no coverage, so code
  // that needs to tell these apart checks progress as well.
  const coverage = progress && coverageOf(progress);
  const isNative = coverage?.native ?? false;
  // True for a Study running in this app's conversation as well as for one that the progress
  // ascribes to somebody.
  const isAnswering = conversation?.running || progress?.studiedBy !== undefined;
  // A failed read withdraws completeness even if the progress read before it was complete, because
  // that progress may be out of date.
  const isComplete = isFullyStudied(progress) && !unread;
  // The cloud run is shown only while nothing newer has taken its place: no native depth on the
  // site, no conversation here and no native coverage. Controls therefore never gets a run and a
  // conversation together.
  const run =
    progress && !nativeDepth(progress.site.study_method) && !conversation && !isNative
      ? progress.run
      : null;
  // Requires loaded progress, so the list of parts not yet studied does not flash up while the
  // first read is still under way.
  const isUntouched = isSetup && progress !== undefined && !coverage && !conversation && !isRunning;

  // Undefined until the first read has succeeded or failed. If the first read fails and the next
  // one finds everything complete, onReady is told undefined, then false, then true.
  const isReady = progress || unread ? isComplete : undefined;
  // Calls the latest onReady without making it a dependency, so a parent that passes a new
  // function on each render is not told the same thing again.
  const tell = useEffectEvent(() => onReady?.(isReady));
  // biome-ignore lint/correctness/useExhaustiveDependencies: told anew whenever it says something else
  useEffect(() => tell(), [isReady]);

  return (
    <section
      aria-label={t('websites.WebsiteStudyWebsiteStudy')}
      aria-busy={isRunning}
      className="flex flex-col gap-3"
    >
      {!isUntouched && (progress || !unread) && (
        <Badge variant="secondary" className="self-start">
          {isSetup && isComplete ? (
            <>
              <CircleCheck className="size-4 text-ok" /> {t('onboarding.studied')}
            </>
          ) : conversation?.running && !isNative ? (
            t('websites.WebsiteStudyStudyingInChat')
          ) : (
            ownedCopy(studyStatusLabel(progress, isStarting, isAnswering))
          )}
        </Badge>
      )}
      {isStarting && (
        <Loading>{t('websites.WebsiteStudyPreparingStudyAndVerifyingTheWebsite')}</Loading>
      )}
      {!progress && (
        <p role="status">
          {t(
            unread
              ? 'websites.WebsiteStudyProgressIsUnavailableRetrying'
              : 'websites.WebsiteStudyLoadingStudyProgress',
          )}
        </p>
      )}
      {isUntouched && (
        <ul className="flex flex-col gap-1">
          {STUDIED_PARTS.map((part) => (
            <li key={part} className="flex justify-between gap-3">
              {t(part)} <span className="text-muted">{t('onboarding.notStudied')}</span>
            </li>
          ))}
        </ul>
      )}
      {coverage && isNative && (
        <>
          <p role="status">
            {t('websites.documentCoverage', { percent: documentationPercent(coverage) })}
          </p>
          <ProgressBar
            label={t('websites.WebsiteStudyDocumentCoverage')}
            value={documentationPercent(coverage)}
            max={100}
          />
          <DocumentCoverage coverage={coverage} />
        </>
      )}
      {progress && run && !isStarting && <CloudRun run={run} progress={progress} />}
      {progress && (
        <Controls {...{ site, study, progress, isSetup, isComplete }} run={run ?? undefined} />
      )}
      {conversation && (
        <Button variant="outline" className="self-start" onClick={() => study.show(conversation)}>
          {t('websites.WebsiteStudyOpenStudyChat')}
        </Button>
      )}
      {progress?.site.studied_at && (
        <p className="text-faint">
          {t(
            isAccepted(progress)
              ? 'websites.WebsiteStudyLastStudied'
              : 'websites.WebsiteStudyLastScanned',
          )}
          : {formatDate(progress.site.studied_at)}
        </p>
      )}
      <Failure text={unread} retry={study.readAgain} />
      <Failure text={failure || (isStarting ? '' : run?.error)} />
    </section>
  );
}

/**
 * WebsiteStudy renders Controls only once progress is there, which is why it is required here
 * while run may be missing.
 */
interface ControlsProps {
  site: Website;
  study: Study;
  progress: StudyProgress;
  run: StudyProgress['run'] | undefined;
  isSetup: boolean;
  isComplete: boolean;
}

/** What the person can do about the Study now, or why nothing. */
function Controls({ site, study, progress, run, isSetup, isComplete }: ControlsProps) {
  const t = useT();
  const { data } = useWorkspace();
  const { navigate } = useNavigation();
  const { providers, isKnown, refreshProvider } = useAi();
  const looking = useOperation();
  const { conversation, isStarting, isRunning, hasBridge } = study;
  // One option for each model of each connected provider: two connected providers with 2 and 3
  // models give 5 options. The value joins both ids, as the same model id could occur under two
  // providers.
  const choices = providers
    .filter(({ connected }) => connected)
    .flatMap(({ id: provider, models }) =>
      models.map(({ id: model, label }) => ({
        value: `${provider}:${model}`,
        label,
        selection: { provider, model },
      })),
    );
  const [key, setKey] = useState('');
  // Falls back to the first option before anything is picked, and also when the picked model
  // disappears because its provider was disconnected. It is undefined only when there are no
  // options.
  const chosen = choices.find(({ value }) => value === key) ?? choices[0];
  const grant = data.website_grants.find(({ site_id }) => site_id === site.id);
  const coverage = coverageOf(progress);
  // The fallback to false turns a missing coverage into a plain boolean.
  const isUnfinished = (coverage?.native && coverage.phase !== 'complete') || false;
  // Basic depth is recorded on the site, but there is no native coverage yet. Starting then
  // continues that Study and does not count as an update.
  const isBasicAlone = nativeDepth(progress.site.study_method) === 'basic' && !coverage?.native;
  const accepted = isAccepted(progress);
  const hasStopped = run && run.status !== 'running' && run.status !== 'complete';
  // A stopped run can be resumed only by its owner. Others see a note about the drafts in place of
  // the button.
  const isResumable = Boolean(hasStopped && run.owned);
  // Looks among the connected choices only, so it is undefined when the provider or model of the
  // stopped run is no longer available.
  const former =
    run &&
    choices.find(({ value }) => value === `${run.selection.provider}:${run.selection.model}`);
  // Prefers the model the run was using, whatever is picked in the list, and takes the picked one
  // only when that model is gone. The button names the model that will really be used.
  const resumedWith = former ?? chosen;
  const showsResume = !isSetup && isResumable && resumedWith !== undefined;

  // Both buttons call this through an arrow function. Passed directly as a handler, it would
  // receive the click event as isResume, which is truthy.
  function start(isResume = false) {
    const selection = (isResume ? resumedWith : chosen)?.selection;
    if (!selection || isRunning) return;
    // The setup of a website begins a Study of its own, whatever an earlier method has left.
    const isFirst = isSetup && !coverage;
    // An update needs accepted documents and nothing left to continue. During setup without
    // coverage it is ruled out as well.
    const update = !isResume && accepted && !isUnfinished && !isBasicAlone && !isFirst;
    const goesOn = isResume || isUnfinished || isBasicAlone;
    // resume and update are never both true, since each reason to go on also rules out an update.
    // Accepted, finished documents outside setup give resume false and update true, while an
    // unfinished Study gives the reverse. With neither reason, an existing conversation is
    // resumed.
    study.start(selection, { resume: goesOn || (conversation !== undefined && !update), update });
  }

  // The checks from here on depend on their order. A running Study comes first, so that it can be
  // stopped even when the connection or the access would no longer allow a start.
  if (isRunning)
    return (
      <>
        <p className="text-muted">{t('websites.WebsiteStudyKeepTrellaneOpenAndYourMac')}</p>
        {!isStarting && conversation?.running && (
          <Button variant="outline" className="self-start" onClick={study.stop}>
            {t('websites.WebsiteStudyStopStudy')}
          </Button>
        )}
      </>
    );
  // Somebody else's Study blocks a start, and their name is shown as the reason.
  if (progress.studiedBy)
    return <p role="status">{t('problems.studiedNow', { name: progress.studiedBy })}</p>;
  // A finished setup step needs no further action. Outside setup the controls stay, so that the
  // documents can be updated.
  if (isSetup && isComplete) return null;
  // The connection is checked before access and bridge, so a person lacking several of these sees
  // one obstacle at a time.
  if (!websiteBadge(grant, site.status).connected)
    return (
      <>
        <p>{t('websites.WebsiteStudyConnectAndVerifyThisWebsiteBefore')}</p>
        <Button
          variant="outline"
          className="self-start"
          onClick={() => navigate('website-settings', 'connections')}
        >
          {t('websites.WebsiteStudyFixConnection')}
        </Button>
      </>
    );
  if (!progress.canStudy)
    return <p>{t('websites.WebsiteStudyATeammateWithWebsiteManagementAccess')}</p>;
  if (!hasBridge) return <p>{t('websites.WebsiteStudyOpenThisWebsiteInTheTrellane')}</p>;
  return (
    <WithAi>
      <p className="text-muted">{t('websites.WebsiteStudyStudyYourWebsiteToPrepareIts')}</p>
      {!isKnown && <Loading>{t('websites.WebsiteStudyCheckingAvailableResearchModels')}</Loading>}
      {isKnown && !chosen && (
        <>
          <p>{t('websites.WebsiteStudyConnectClaudeCodeOrCodexIn')}</p>
          <Button
            variant="outline"
            className="self-start"
            disabled={looking.isBusy}
            onClick={() =>
              looking.operate(refreshProvider, t('websites.WebsiteStudyCouldNotCheckAIConnections'))
            }
          >
            {t('websites.WebsiteStudyCheckAIConnections')}
          </Button>
          <Failure text={looking.failure} />
        </>
      )}
      {chosen && (
        <>
          <SelectField
            label={t('websites.WebsiteStudyResearchModel')}
            value={chosen.value}
            options={choices}
            onValueChange={setKey}
          />
          <div className="flex flex-wrap gap-2">
            {showsResume && (
              <Button onClick={() => start(true)}>
                {!coverage && run?.status === 'incomplete'
                  ? t('websites.WebsiteStudyAddressReviewFindings')
                  : t('common.WebsiteStudyResumeWithTemplate40', { value1: resumedWith.label })}
              </Button>
            )}
            <PrimaryAction>
              <Button variant={showsResume ? 'outline' : 'default'} onClick={() => start()}>
                {t(mainLabel())}
              </Button>
            </PrimaryAction>
          </div>
        </>
      )}
      {isResumable && <p>{t('websites.WebsiteStudySavedDraftsAreAvailableToThe')}</p>}
      {hasStopped && !run.owned && (
        <p>{t('websites.WebsiteStudyEarlierPrivateDraftsBelongToThe')}</p>
      )}
    </WithAi>
  );

  // The first match wins. Unfinished work is tested before acceptance, so accepted documents with
  // an incomplete phase offer to resume and not to update.
  function mainLabel(): LabelKey {
    if (isSetup && !isUnfinished && !conversation) return 'onboarding.studyWebsite';
    if (isUnfinished) return 'websites.WebsiteStudyResumeStudyInChat';
    if (isBasicAlone) return 'websites.WebsiteStudyContinueStudyInChat';
    if (accepted) return 'websites.WebsiteStudyUpdateDocs';
    return conversation
      ? 'websites.WebsiteStudyResumeStudyInChat'
      : 'websites.WebsiteStudyStudyBasicCoverage';
  }
}
