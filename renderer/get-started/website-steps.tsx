import { useEffect, useEffectEvent, useState } from 'react';
import { type Website, websiteRequests } from '../../shared/cloud/index.ts';
import type { SetupSuggestion } from '../../shared/setup-suggestion.ts';
import { ask } from '../cloud/index.ts';
import {
  DeliverySettings,
  stagingWebsite,
  useDelivery,
  type WorkflowRoute,
} from '../delivery/index.ts';
import { WebsiteStudy } from '../study/index.ts';
import { useWindowStore, useWorkspace } from '../window/index.ts';
import { CopyStep } from './copy-step.tsx';
import { OwnerPreparation } from './owner-preparation.tsx';
import type { WebsiteProgress } from './progress.ts';
import { RepositoryStep } from './repository-step.tsx';
import { type StagingState, StagingStep } from './staging-step.tsx';
import type { Step } from './steps.ts';
import { useRepository } from './use-repository.ts';

interface WebsiteStepsProps {
  site: Website;
  step: Step;
  hasGitHub: boolean;
  /** Each number has the copy looked at anew. */
  copyReading: number;
  suggestion: Extract<SetupSuggestion, { step: 'workflow' }> | undefined;
  /** Nothing until all of it is known. */
  onProgress: (progress: WebsiteProgress | undefined) => void;
  /** Told what keeps it from being known. */
  onProblem: (problem: string) => void;
}

/** The steps that a connected website goes through. They stay at work while another one is shown. */
export function WebsiteSteps(props: WebsiteStepsProps) {
  const { site, step, hasGitHub, copyReading, suggestion, onProgress, onProblem } = props;
  const { data } = useWorkspace();
  const repository = useRepository(site.id, hasGitHub);
  const delivery = useDelivery(site.id, {
    suggested: suggestion?.workflow,
    recommends: step === 'workflow',
  });
  const [isStudied, setStudied] = useState<boolean>();
  const { route } = delivery;
  const store = useWindowStore();
  /** What the last look at the copy has found, once it has found anything. */
  const [copy, setCopy] = useState<{ reading: number; isProven: boolean }>();
  const staging = stagingWebsite(data.sites, site.id, route.stagingSiteId);
  const harm = useStagingHarm(staging);
  const state = stagingState(staging, route, harm);
  const hasCopy = copy?.reading === copyReading ? copy.isProven : undefined;
  const isKnown =
    delivery.isKnown &&
    (!hasGitHub || repository.bound !== undefined) &&
    // Whoever is at the last step is not sent back while the copy is looked at.
    (step !== 'study' || hasCopy !== undefined);
  const progress: WebsiteProgress | undefined = isKnown
    ? {
        siteId: site.id,
        route,
        hasRepository: Boolean(repository.bound),
        isRouteReady: delivery.isReady,
        isStagingReady: state === 'prepared',
        isStudied: isStudied ?? false,
        isCopied: hasCopy ?? false,
      }
    : undefined;
  const tell = useEffectEvent(() => onProgress(progress));
  const told = JSON.stringify(progress);
  // biome-ignore lint/correctness/useExhaustiveDependencies: told anew whenever it says something else
  useEffect(() => tell(), [told]);

  const problem = delivery.error || repository.failure || delivery.control.failure;
  useEffect(() => onProblem(problem), [problem, onProblem]);

  if (step === 'workflow')
    return (
      <>
        <RepositoryStep
          siteId={site.id}
          repository={repository}
          suggested={suggestion?.repository}
        />
        <DeliverySettings
          delivery={delivery}
          repository={repository.bound ?? null}
          isRepositoryClosed={repository.present !== null}
        />
      </>
    );
  if (step === 'staging')
    return (
      <StagingStep
        staging={staging}
        state={state}
        harm={harm}
        delivery={delivery}
        repository={repository.bound ?? undefined}
      />
    );
  if (step === 'copy' || step === 'study')
    return (
      <>
        <div hidden={step !== 'copy'}>
          <CopyStep
            key={copyReading}
            siteId={site.id}
            showConversation={step === 'copy'}
            onReady={(isProven) =>
              setCopy(isProven === undefined ? undefined : { reading: copyReading, isProven })
            }
            onConversation={() => void store.refresh().catch(() => {})}
          />
        </div>
        {step === 'study' && (
          <>
            <WebsiteStudy site={site} isSetup onReady={setStudied} />
            <OwnerPreparation site={site} />
          </>
        )}
      </>
    );
  return null;
}

/** Why a staging website might write to customers, once the service has found that and could not put it right. */
function useStagingHarm(staging: Website | undefined): string {
  const { orgId } = useWorkspace();
  const [found, setFound] = useState<{ site: string; problem: string }>();
  const site = staging?.status === 'verified' ? staging.id : undefined;
  useEffect(() => {
    if (!site) return;
    // Whoever may only look at it learns no more than before.
    ask(websiteRequests.protectStaging, { org: orgId, site }).then(
      ({ problem = '' }) => setFound({ site, problem }),
      () => {},
    );
  }, [orgId, site]);
  return found && found.site === site ? found.problem : '';
}

function stagingState(
  staging: Website | undefined,
  route: WorkflowRoute,
  harm: string,
): StagingState {
  if (!staging) return 'not-connected';
  if (staging.status !== 'verified' || harm) return 'incomplete';
  return route.prepared && route.stagingSiteId === staging.id ? 'prepared' : 'connected';
}
