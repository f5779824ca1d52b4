import { useEffect, useRef } from 'react';
import { stagingRoute } from '../../shared/cloud/index.ts';
import type { WebsiteProgress } from './progress.ts';
import type { Step } from './steps.ts';

/** Leads on to the next step where the person has nothing left to do in theirs. */
export function useGoingOn(
  step: Step,
  website: WebsiteProgress | undefined,
  onStep: (change: { step: Step }) => void,
) {
  const route = website?.route;
  // Whoever has just chosen a route over a staging website goes on there.
  const goesOverStaging = route && stagingRoute(route.mode) && route.selected;
  const before = useRef(goesOverStaging);
  useEffect(() => {
    if (before.current === false && goesOverStaging && step === 'workflow')
      onStep({ step: 'staging' });
    before.current = goesOverStaging;
  }, [goesOverStaging, step, onStep]);

  // The copy leads on by itself, but holds nobody who comes back from there.
  const siteId = website?.siteId;
  const provenAt = website?.isCopied ? step : undefined;
  const hasGoneOn = useRef<string>(undefined);
  useEffect(() => {
    if (provenAt !== 'copy' && provenAt !== 'study') return;
    if (provenAt === 'copy' && hasGoneOn.current !== siteId) onStep({ step: 'study' });
    hasGoneOn.current = siteId;
  }, [provenAt, siteId, onStep]);
}
