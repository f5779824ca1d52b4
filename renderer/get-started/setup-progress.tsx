/*
 * Draws the way through the setup as two tabs, one for the accounts and one for the website, with
 * a numbered list of the website's steps under the second. Nothing is stored here: each render
 * works everything out from the props and from the order of STEPS. A click only reports the wanted
 * step through onVisit, and what is shown changes when the parent passes another current step.
 */
import { Check } from 'lucide-react';
import { Button, classes } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import {
  firstIncompleteStep,
  isAccountStep,
  isReachable,
  type Progress,
  type ShownStep,
  STEPS,
  type Step,
} from './steps.ts';

interface SetupProgressProps {
  /** Hidden steps count as done. */
  progress: Progress;
  /**
   * With 'ready' the website tab is the current one, but the list of steps is left out.
   */
  current: ShownStep;
  hidden: readonly Step[];
  isDisabled?: boolean;
  /** Without it the way is only shown. */
  onVisit?: (step: Step) => void;
}

/** How far the setup has come, and the way to each step that can be opened. */
export function SetupProgress(props: SetupProgressProps) {
  const { progress, current, hidden, onVisit } = props;
  // Without onVisit the tabs and the step buttons are all disabled.
  const isDisabled = props.isDisabled || !onVisit;
  const t = useT();
  const steps = STEPS.filter((step) => !isAccountStep(step) && !hidden.includes(step));
  // Both accounts are set to done so that only the website's steps are searched: with ai and
  // hosting missing this gives 'hosting', not 'ai'.
  const missing = firstIncompleteStep({ ...progress, ai: true, github: true });
  // When nothing is missing the tab leads to the first step that is not hidden. It is undefined if
  // all are hidden, which the tab checks before it calls onVisit.
  const next = missing === 'ready' ? steps[0] : missing;
  const atAccounts = isAccountStep(current);
  return (
    <nav
      aria-label={t('onboarding.progress')}
      className={classes('flex flex-col gap-3', !onVisit && '[&_button]:opacity-100!')}
    >
      <div className="flex gap-4 border-line border-b">
        <Page isCurrent={atAccounts} isDisabled={isDisabled} onOpen={() => onVisit?.('ai')}>
          {t('onboarding.connectionsTab')}
        </Page>
        <Page
          isCurrent={!atAccounts}
          isDisabled={isDisabled || !progress.ai || !progress.github}
          onOpen={() => next && onVisit?.(next)}
        >
          {t('onboarding.websiteSetupTab')}
        </Page>
      </div>
      {!isDisabled && atAccounts && (!progress.ai || !progress.github) && (
        <p className="text-muted text-small">
          {t(progress.ai ? 'onboarding.setupNeedsGitHub' : 'onboarding.setupNeedsAi')}
        </p>
      )}
      {!atAccounts && current !== 'ready' && (
        <ol className="flex flex-wrap gap-1">
          {steps.map((step, index) => {
            const isDone = progress[step];
            // The text's key is built from the step's name, so a step added to STEPS needs a
            // matching _label text.
            const label = t(
              step === 'copy' ? 'onboarding.onThisComputer' : `onboarding.${step}_label`,
            );
            const state = t(isDone ? 'onboarding.complete' : 'onboarding.incomplete');
            return (
              <li key={step}>
                <Button
                  variant="ghost"
                  size="sm"
                  aria-current={current === step ? 'step' : undefined}
                  aria-label={t('onboarding.progressItem', { label, state })}
                  className={classes('gap-2', current === step && 'bg-active text-strong')}
                  disabled={isDisabled || !isReachable(progress, step)}
                  onClick={() => onVisit?.(step)}
                >
                  {isDone ? <Check className="size-4 text-ok" /> : <span>{index + 1}</span>}
                  {label}
                </Button>
              </li>
            );
          })}
        </ol>
      )}
    </nav>
  );
}

interface PageProps {
  isCurrent: boolean;
  isDisabled: boolean;
  onOpen: () => void;
  children: string;
}

const Page = ({ isCurrent, isDisabled, onOpen, children }: PageProps) => (
  <button
    type="button"
    aria-current={isCurrent ? 'page' : undefined}
    disabled={isDisabled}
    className={classes(
      '-mb-px h-9 border-b-2 font-medium disabled:opacity-50',
      isCurrent ? 'border-accent text-strong' : 'border-transparent text-muted',
    )}
    onClick={onOpen}
  >
    {children}
  </button>
);
