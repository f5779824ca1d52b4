/*
 * Wraps whichever setup step is asked for in a heading, a progress overview, an error area and a
 * sticky footer with the buttons that lead on or back. The asked step and the known progress go
 * through `shownPlace`, and the place it returns decides everything that is drawn. Where the two
 * differ, the children stay hidden and the caller is told to follow. The step itself can put its
 * own main button into the footer through the place handed down in `PrimaryActionPlace`.
 */
import { Check, CircleCheck } from 'lucide-react';
import { type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { LabelKey } from '../../shared/texts/index.ts';
import { Button, Failure, Loading, PageTop, WithAi } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { STUDIED_PARTS } from '../study/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import { offerFocus, PrimaryActionPlace } from '../window/index.ts';
import { SetupProgress } from './setup-progress.tsx';
import {
  isAccountStep,
  type Progress,
  type ShownStep,
  STEPS,
  type Step,
  shownPlace,
} from './steps.ts';

/**
 * A step without an entry here gets no description paragraph.
 */
const DESCRIPTIONS: Partial<Record<Step, LabelKey>> = {
  hosting: 'onboarding.hosting_description',
  staging: 'onboarding.staging_description',
  study: 'onboarding.study_description',
};

interface FrameProps {
  /** Where the person wants to be. */
  asked: ShownStep;
  progress: Progress;
  hidden: readonly Step[];
  isBusy: boolean;
  /** What is done is not known yet: nobody is led elsewhere meanwhile. */
  isChecking: boolean;
  error: string;
  onRetry?: (() => void) | undefined;
  onVisit: (place: ShownStep) => void;
  onFinish: () => void;
  onFinishLater: () => void;
  onAddWebsite: () => void;
  children: ReactNode;
}

/** What surrounds each step of "Get started": the way so far, its heading, and the way on. */
export function Frame(props: FrameProps) {
  const { asked, hidden, isBusy, isChecking, error, onRetry, onVisit, children } = props;
  const t = useT();
  // State and not a ref: the footer element exists only after the first commit, and setting it
  // renders again so that the children receive it.
  const [actionPlace, setActionPlace] = useState<HTMLElement | null>(null);
  const heading = useRef<HTMLHeadingElement>(null);
  // A hidden step counts as done, so with `staging` hidden its entry is true even if the caller's
  // is false. Everything below reads this merged copy, not `props.progress`.
  const progress = Object.fromEntries(
    STEPS.map((step) => [step, props.progress[step] || hidden.includes(step)]),
  ) as Progress;
  const shown = shownPlace(asked, progress, hidden, isChecking);
  const steps = STEPS.filter((step) => !hidden.includes(step));
  const isFinished = shown === 'ready';
  const atAccounts = isAccountStep(shown);
  // -1 stands for the finished page, and also for a shown step that is not among the visible ones;
  // `counter` and `isDone` both check for it.
  const position = isFinished ? -1 : steps.indexOf(shown);
  // The account steps share one page, so that page is done when both accounts are connected,
  // whichever of the two is shown.
  const isDone = atAccounts
    ? progress.ai && progress.github
    : shown !== 'ready' && position >= 0 && progress[shown];
  const isLocked = isBusy || isChecking;

  // biome-ignore lint/correctness/useExhaustiveDependencies: each step is read from its heading on
  useEffect(() => offerFocus(heading.current), [shown]);
  // An effect event calls the latest `onVisit` without making it a dependency, so a caller that
  // passes a new function on each render does not set off the effect below again.
  const follow = useEffectEvent(onVisit);
  // Brings the caller's `asked` in line with the step that is really shown. The finished page is
  // left out: it is displayed without being reported as a visit.
  useEffect(() => {
    if (shown !== asked && shown !== 'ready') follow(shown);
  }, [shown, asked]);

  return (
    <PrimaryActionPlace value={actionPlace}>
      <div className="mx-auto flex max-w-240 flex-col gap-5 p-6">
        <PageTop
          icon={isFinished && <CircleCheck aria-hidden />}
          title={title()}
          titleRef={heading}
          text={counter()}
        >
          {!isFinished && (
            <Button variant="ghost" onClick={props.onFinishLater}>
              {t('onboarding.OnboardingFrameFinishLater')}
            </Button>
          )}
        </PageTop>
        <SetupProgress
          progress={progress}
          current={shown}
          hidden={hidden}
          isDisabled={isLocked}
          onVisit={onVisit}
        />
        {description()}
        {isChecking && <Loading>{t('onboarding.OnboardingFrameCheckingSavedConnections')}</Loading>}
        {isFinished ? (
          <WithAi>
            <p className="text-muted">
              {t('onboarding.OnboardingFrameStartAConversationWithYourWebsite')}
            </p>
            <ul className="flex flex-col gap-1">
              {STUDIED_PARTS.map((part) => (
                <li key={part} className="flex items-center gap-2">
                  <Check className="size-4 text-ok" /> {t(part)}
                </li>
              ))}
            </ul>
          </WithAi>
        ) : (
          <div hidden={isChecking || shown !== asked} className="flex flex-col gap-4">
            {children}
          </div>
        )}
        <Failure text={error} retry={onRetry} retryText={t('onboarding.retryConnections')} />
        <footer className="sticky bottom-0 z-10 flex flex-wrap items-center gap-2 bg-bg py-3">
          <span
            ref={setActionPlace}
            className={isFinished || isDone || isChecking ? 'hidden' : 'contents'}
          />
          {buttons()}
        </footer>
      </div>
    </PrimaryActionPlace>
  );

  function counter() {
    if (isFinished) return t('onboarding.OnboardingFrameSetupComplete');
    if (atAccounts || position < 0) return '';
    // The two account entries at the start are not counted. With eight visible steps, the one at
    // index 2 is number 1 of 6; hiding one makes it 1 of 5.
    const [value1, value2] = [position - 1, steps.length - 2];
    const value3 = t(`onboarding.${shown}_label`);
    return t('common.OnboardingFrameStepTemplate45', { value1, value2, value3 });
  }

  function title() {
    if (isFinished) return t('onboarding.OnboardingFrameYourWebsiteIsReady');
    return t(atAccounts ? 'onboarding.connectAccountsTitle' : `onboarding.${shown}_title`);
  }

  function description() {
    // On the finished page this is false, which React renders as nothing.
    const text = shown !== 'ready' && DESCRIPTIONS[shown];
    return text && <p className="text-muted">{t(text)}</p>;
  }

  function buttons() {
    if (isFinished)
      return (
        <>
          {thisComputer().runsAi && (
            <Button disabled={isLocked} onClick={props.onFinish}>
              {t('onboarding.openChat')}
            </Button>
          )}
          <Button variant="outline" onClick={props.onAddWebsite}>
            {t('onboarding.addAnotherWebsite')}
          </Button>
        </>
      );
    // From index 2 this leads back to index 1, which is the shared account page. That page itself
    // offers no way back.
    const previous = !atAccounts && position > 1 ? steps[position - 1] : undefined;
    // The account page skips to index 2, past both of its own entries. After the last visible step
    // the index runs off the list, and the fallback leads to the finished page.
    const next = steps[atAccounts ? 2 : position + 1] ?? 'ready';
    return (
      <>
        {isDone && (
          <Button disabled={isLocked} onClick={() => onVisit(next)}>
            {t(
              atAccounts
                ? 'onboarding.setUpWebsite'
                : next === 'ready'
                  ? 'onboarding.OnboardingFrameFinishSetup'
                  : 'onboarding.OnboardingFrameContinue',
            )}
          </Button>
        )}
        {previous && (
          // At its own end: what stands before it comes and goes under the pointer.
          <Button
            variant="ghost"
            className="ms-auto"
            disabled={isLocked}
            onClick={() => onVisit(previous)}
          >
            {t('onboarding.OnboardingFrameBack')}
          </Button>
        )}
      </>
    );
  }
}
