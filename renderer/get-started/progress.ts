import type { WorkflowRoute } from '../delivery/index.ts';
import { hiddenSteps, type Progress, type Step } from './steps.ts';

/** What a connected website's own steps have told. */
export interface WebsiteProgress {
  siteId: string;
  route: WorkflowRoute;
  hasRepository: boolean;
  /** Changes take the chosen route. */
  isRouteReady: boolean;
  isStagingReady: boolean;
  isStudied: boolean;
  /** A proven copy of the website is on this computer. */
  isCopied: boolean;
}

interface Known {
  /** Where the person is. */
  step: Step;
  isAiConnected: boolean;
  hasGitHub: boolean;
  isHostingReady: boolean;
  isWebsiteReady: boolean;
  /** Nothing until it is known. */
  website: WebsiteProgress | undefined;
}

/** How far somebody is on the way of one website, and which steps it leaves out. */
export function progressOf(known: Known): { progress: Progress; hidden: readonly Step[] } {
  const { step, hasGitHub, website } = known;
  const route = website?.route;
  // Until the route is known, nobody is led away from its own step.
  const hidden = hiddenSteps(route ? route.mode : step === 'staging' ? 'staging' : undefined);
  const hasRepository = hasGitHub && (website?.hasRepository ?? false);
  const isRouteChosen = hasRepository && (route?.selected ?? false);
  const isRouteReady = hasRepository && (website?.isRouteReady ?? false);
  return {
    hidden,
    progress: {
      ai: known.isAiConnected,
      github: hasGitHub,
      hosting: known.isHostingReady,
      website: known.isWebsiteReady,
      // A route over a staging website is made ready in the step after it.
      workflow: hidden.includes('staging') ? isRouteReady : isRouteChosen,
      staging: isRouteChosen && (website?.isStagingReady ?? false),
      copy: website?.isCopied ?? false,
      study: website?.isStudied ?? false,
    },
  };
}
