/*
 * Shows how far a staging website has come and lets the person go on with a setup that is still
 * pending. The state and the harm come from the caller, while pending, running, busy and failed
 * come from the delivery's control. From these nextStep() picks at most one hint, which SetupState
 * wraps, and the button hands over to control.resume.
 */
import { Check } from 'lucide-react';
import type { Website } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { BranchSettings, SetupState, type WebsiteDelivery } from '../delivery/index.ts';
import { BusyText, Button, Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { PrimaryAction, useAi, useWorkspace } from '../window/index.ts';

export type StagingState = 'not-connected' | 'incomplete' | 'connected' | 'prepared';

/**
 * The Record type makes a new state fail to compile until it has a label. Two states share a text:
 * they differ in the hint and in the note about production, which goes away once prepared.
 */
const LABELS: Record<StagingState, LabelKey> = {
  'not-connected': 'onboarding.stagingNotConnected',
  incomplete: 'onboarding.stagingIncomplete',
  connected: 'onboarding.stagingConnected',
  prepared: 'onboarding.stagingConnected',
};

interface StagingStepProps {
  staging: Website | undefined;
  state: StagingState;
  /** What it could do to customers. */
  harm: string;
  delivery: WebsiteDelivery;
  repository: string | undefined;
}

/** How far the staging website has come. Its setup's conversation connects it. */
export function StagingStep({ staging, state, harm, delivery, repository }: StagingStepProps) {
  const t = useT();
  const { data } = useWorkspace();
  const { selection } = useAi();
  const { control, siteId } = delivery;
  const { setup, isPending, isBusy, failure } = control;
  // A running view counts only while the setup is pending. This replaces the hint and hides the
  // button, so that a running setup is not resumed again.
  const isRunning = isPending && control.view?.running;
  // Undefined without a staging website or when its hosting is not in the workspace's data. The
  // text then names the website's URL in place of the server.
  const server = data.hosting.find(({ id }) => id === staging?.hosting_id)?.name;
  // The function stands below the return but reads isRunning, so this call has to come after that
  // constant is set.
  const next = nextStep();
  return (
    <>
      <fieldset className="flex flex-col gap-2">
        <legend className="mb-2 font-medium text-strong">
          {t('onboarding.stagingSourceLegend')}
        </legend>
        <label className="flex items-baseline gap-2">
          <input type="radio" name="staging" defaultChecked />
          <span>
            <span className="text-strong">{t('onboarding.stagingSourceYours')}</span>{' '}
            <span className="text-muted">{t('onboarding.stagingSourceYoursDescription')}</span>
          </span>
        </label>
        <label className="flex items-baseline gap-2 text-muted">
          <input type="radio" name="staging" disabled />
          <span>
            {t('onboarding.stagingSourceBrightfen')}{' '}
            <span>{t('onboarding.stagingSourceBrightfenDescription')}</span>
          </span>
        </label>
      </fieldset>
      <p role="status" className="flex items-center gap-2 text-strong">
        {(state === 'connected' || state === 'prepared') && <Check className="size-4 text-ok" />}
        {t(LABELS[state])}
      </p>
      {staging && (
        <p>{t('onboarding.stagingWebsite', { url: staging.url, server: server ?? staging.url })}</p>
      )}
      <BranchSettings siteId={siteId} throughStaging repository={repository} />
      <SetupState control={control}>{next && <p>{t(next)}</p>}</SetupState>
      {state !== 'prepared' && (
        <p className="text-muted">{t('onboarding.stagingProductionAvailable')}</p>
      )}
      <Failure text={harm} />
      <Failure text={failure} />
      {isPending && (setup?.owned || setup?.elsewhere) && !isRunning && (
        <PrimaryAction>
          <Button disabled={isBusy || !selection} onClick={control.resume}>
            <BusyText
              busy={isBusy}
              idle={t('onboarding.stagingContinue')}
              working={t('onboarding.stagingContinuing')}
            />
          </Button>
        </PrimaryAction>
      )}
    </>
  );

  // The first match wins. A pending, owned setup that is not running and has no harm gives the
  // verification hint for 'incomplete', the finishing hint for 'connected', and none for
  // 'not-connected'.
  function nextStep(): LabelKey | undefined {
    if (isRunning) return 'onboarding.stagingWorking';
    // The harm is shown as a failure of its own, and no hint to go on stands beside it.
    if (harm) return;
    if (!isPending) return state === 'prepared' ? undefined : 'onboarding.stagingSetUpAgain';
    if (setup?.elsewhere) return 'actions.setupBegunElsewhere';
    // Also reached when there is no setup at all. The button to continue is missing in the same
    // case.
    if (!setup?.owned) return 'onboarding.stagingOtherComputer';
    if (state === 'incomplete') return 'onboarding.stagingWaitingForVerification';
    return state === 'connected' ? 'onboarding.stagingNextFinish' : undefined;
  }
}
