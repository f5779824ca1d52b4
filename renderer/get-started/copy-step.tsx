/*
 * Shows the copying of one website to this computer and lets the person start, stop or resume it.
 * useClone supplies the view and the actions; everything on screen is derived from that view, with
 * no state of its own here. The small functions at the end choose the texts from the state of the
 * whole clone together with the state of its files and database. The order of their conditions
 * matters, as several can hold at once.
 */
import type { SiteCloneView } from '../../shared/bridge/index.ts';
import { LOCAL_GUIDE } from '../../shared/product.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { MissingLinks } from '../backups/index.ts';
import { Button, Failure, Loading } from '../kit/index.ts';
import { errorText, ownedCopy, uiLabel, useT } from '../language/index.ts';
import { OnboardingConversation, useStepChats } from '../setup-chats/index.ts';
import { PrimaryAction } from '../window/index.ts';
import { cloneTimeLeft, countOf } from './copy-progress.ts';
import { Track } from './copy-track.tsx';
import { isSettled, useClone } from './use-clone.ts';

interface CopyStepProps {
  siteId: string;
  onReady: (isReady: boolean | undefined) => void;
  onConversation: () => void;
  /** Off while the step is kept out of sight. */
  showConversation?: boolean;
}

/**
 * Keyed by each state of the view, so TypeScript refuses a new state until it has a headline.
 * These are the fallback: headline first looks at problems and at a clone that hasn't begun.
 */
const HEADLINES: Readonly<Record<SiteCloneView['state'], LabelKey>> = {
  starting: 'onboarding.OnboardingCopyStartingYourAI',
  waiting: 'common.ownedWaitingForAnotherResponseToFinish24',
  working: 'common.ownedYourAiIsCloningThisWebsite25',
  verifying: 'common.ownedCheckingTheCopyAndRestoringThe26',
  verified: 'common.ownedFilesAndDatabaseBackupVerifiedOn27',
  blocked: 'common.ownedTheCloneIsWaiting28',
  stopped: 'common.ownedStoppedEverythingDownloadedSoFarIs29',
  failed: 'common.ownedTheCloneDidNotStart30',
  attention: 'common.ownedYourAiFinishedWithoutAVerified31',
};

/** Has the person's AI bring a website to this computer, and shows how far it has come. */
export function CopyStep({ siteId, showConversation = true, ...report }: CopyStepProps) {
  const t = useT();
  // Where useStepChats answers something, the conversation shows even if showConversation is off.
  // The main button below follows showConversation alone.
  const shows = useStepChats() !== undefined || showConversation;
  // report holds the remaining props, onReady and onConversation, which useClone is given to call.
  const { view, isBusy, failure, goOn, stop, changeFolder } = useClone(siteId, report);
  // Without a view a failure takes the place of the loading text; once there is one, failures
  // appear below the tracks and leave the progress visible.
  if (!view)
    return failure ? (
      <Failure text={errorText(failure)} />
    ) : (
      <Loading>{t('onboarding.checkingCopy')}</Loading>
    );

  // state and local are taken out here for the functions below the return. Those are hoisted, so
  // TypeScript doesn't know in them that view is defined, and they take it as an argument.
  const { website, folder, files, database, state, local } = view;
  // A clone that failed before it got an operation has a problem and so isn't new: its button
  // offers another try. A pending folder makes it new again, even if there was an operation.
  const isNew = (!view.operationId && !view.problem) || folder?.pending;
  const isMissingLocal = local?.state === 'missing';
  return (
    <section aria-busy={view.running || isBusy} className="flex flex-col gap-4">
      <p className="break-words text-muted">
        {website.url}
        {website.environment !== 'unclassified' && ` · ${uiLabel(website.environment)}`}
      </p>
      {folder && (
        <div className="flex flex-col items-start gap-1">
          <span className="text-strong">{t('onboarding.folder')}</span>
          <div className="flex flex-wrap items-center gap-2">
            <code className="break-all">{folder.path}</code>
            <Button
              variant="outline"
              size="sm"
              disabled={isBusy || view.running}
              onClick={changeFolder}
            >
              {t('onboarding.changeFolder')}
            </Button>
          </div>
          <p className="break-words text-muted text-small">
            {folder.refusal
              ? `${t('onboarding.folderRefused')} ${ownedCopy(folder.refusal)}`
              : t('onboarding.folderDefault')}
          </p>
        </div>
      )}
      <div className="flex items-start justify-between gap-4">
        <div role="status">
          <p className="text-strong">{headline(view)}</p>
          <p className="text-muted">{timeLeft(view)}</p>
        </div>
        {(view.running || view.check) && (
          <Button variant="outline" size="sm" disabled={isBusy} onClick={stop}>
            {t('onboarding.copyStop')}
          </Button>
        )}
      </div>
      <Track label={filesLabel(view)} track={files} detail={fileCount(view)} />
      <Track label={t('onboarding.OnboardingCopyDatabaseBackup')} track={database} />
      {view.check && <Track label={t('onboarding.copyCheck')} track={view.check} />}
      {state === 'verifying' && (
        <p className="text-muted">{t('onboarding.OnboardingCopyNextStudyWebsite')}</p>
      )}
      {view.links.length > 0 && <MissingLinks siteId={siteId} links={view.links} />}
      {view.gaps.map((gap) => (
        <p key={gap} role="note" className="text-muted">
          {ownedCopy(gap)}
        </p>
      ))}
      <Failure text={errorText(failure)} />
      {shows && view.chatId && <OnboardingConversation chatId={view.chatId} step="copy" />}
      {showConversation && !isMissingLocal && (isNew || isSettled(view)) && (
        <PrimaryAction>
          <Button className="self-start" disabled={isBusy} onClick={goOn}>
            {buttonText()}
          </Button>
        </PrimaryAction>
      )}
      {(isMissingLocal || view.problem?.category === 'local-database-tool') && (
        <Button variant="outline" className="self-start" asChild>
          <a href={LOCAL_GUIDE} target="_blank" rel="noreferrer">
            {t('onboarding.OnboardingCopyInstallLocal')}
          </a>
        </Button>
      )}
    </section>
  );

  // Busy goes first, so the button tells of the start whatever state the view still shows.
  function buttonText() {
    if (isBusy) return t('onboarding.OnboardingCopyStarting');
    if (isNew)
      return t(website.localFirst ? 'onboarding.prepareLocal' : 'onboarding.prepareWorkspace');
    // Only a stopped clone is resumed; the other settled states offer to try again.
    return t(
      state === 'stopped' ? 'onboarding.OnboardingCopyResume' : 'onboarding.OnboardingCopyTryAgain',
    );
  }

  function headline({ operationId, problem, files }: SiteCloneView) {
    // The problem's own message says more than the general headline. After a stop it is passed
    // over, unless the clone was interrupted: then the person should read why it ended.
    if (problem && (state !== 'stopped' || problem.category === 'interrupted'))
      return ownedCopy(problem.message);
    if (!operationId) return t('onboarding.copyNotStarted');
    // Working with files still pending means that nothing is being downloaded yet, so the headline
    // speaks of checking the website and not of cloning it.
    if (state === 'working' && files.state === 'pending')
      return t('onboarding.OnboardingCopyYourAIIsCheckingTheWebsite');
    return t(HEADLINES[state]);
  }

  function timeLeft({ files, database, check }: SiteCloneView) {
    // While the local WordPress starts there is no estimate, so a text says what is going on.
    // Otherwise the check's own time counts, and a missing check reads as time not known yet.
    if (state === 'verifying')
      return local?.state === 'starting'
        ? t('onboarding.OnboardingCopyStartingTheIsolatedLocalWordPress')
        : cloneTimeLeft(check?.secondsRemaining ?? null);
    // Files come first: if both tracks are transferring, the time shown is that of the files, not
    // the sum.
    const moving = [files, database].find((track) => track.state === 'transferring');
    // A track may still say 'transferring' when the clone is no longer working; its old estimate
    // is then left out.
    return state === 'working' && moving ? cloneTimeLeft(moving.secondsRemaining) : '';
  }

  function filesLabel({ files }: SiteCloneView) {
    if (files.state === 'verified') return t('onboarding.OnboardingCopyWebsiteFilesVerified');
    if (files.state === 'received') return t('onboarding.OnboardingCopyWebsiteFilesDownloaded');
    // Speaks of downloading only while the clone itself is working, for the same reason as in
    // timeLeft.
    return t(
      files.state === 'transferring' && state === 'working'
        ? 'onboarding.OnboardingCopyWebsiteFilesDownloadingToThisLaptop'
        : 'onboarding.OnboardingCopyWebsiteFiles',
    );
  }

  function fileCount({ files }: SiteCloneView) {
    const { receivedFiles, expectedFiles } = files;
    // With no file received there is no detail at all, instead of a count of zero.
    if (!receivedFiles) return;
    // The total is named only during the transfer and if it isn't zero. With 1,200 of 5,000 files
    // both numbers appear; in any other state the same counts give 1,200 and a dash.
    const isKnown = files.state === 'transferring' && expectedFiles;
    return t('onboarding.fileProgress', {
      received: countOf(receivedFiles),
      expected: isKnown ? countOf(expectedFiles) : '—',
    });
  }
}
