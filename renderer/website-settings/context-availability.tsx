/*
 * Shows a notice while the website has context pending on this computer, with buttons to get it
 * now or later. A loop asks `window.trellane` for the status, and the answers to the buttons land
 * in the same `status` state. Until a status says `pending` nothing is drawn, which is also the
 * case where the bridge is absent.
 */
import { useState } from 'react';
import { Button } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { useLoad, useOperation } from '../window/index.ts';

const ASK_EVERY = 10_000;

type Status = { pending: boolean; deferred: boolean };

/** Says that some of the website's context is missing on this computer, and gets it. */
export function WebsiteContextAvailability({ orgId, siteId }: { orgId: string; siteId: string }) {
  const t = useT();
  const [status, setStatus] = useState<Status>();
  const { isBusy, operate } = useOperation();
  // The cast is not checked at run time, and without the bridge the result is undefined, so both
  // callers test it before storing it.
  const ask = async (action: 'status' | 'refresh' | 'later') =>
    (await window.trellane?.contextAvailability({ orgId, siteId, action })) as Status | undefined;

  useLoad(async (isWanted) => {
    while (isWanted()) {
      // A failed question counts as no answer: the last status stays on screen and the loop goes
      // on.
      const next = await ask('status').catch(() => undefined);
      // Asked again because the website may have changed during the wait, and a late answer must
      // not be shown for the next one.
      if (isWanted() && next) setStatus(next);
      // The pause starts after the answer, so the loop's own questions do not overlap. A loop no
      // longer wanted ends after its current pause, up to ten seconds later.
      await new Promise((resolve) => setTimeout(resolve, ASK_EVERY));
    }
  }, `${orgId}:${siteId}`);

  const act = (action: 'refresh' | 'later') =>
    operate(async () => {
      const next = await ask(action);
      if (next) setStatus(next);
    });

  if (!status?.pending) return null;
  return (
    <section aria-label={t('settings.contextUpdateLabel')} className="source-card">
      <p>
        {t(status.deferred ? 'settings.contextUpdateDeferred' : 'settings.contextUpdatePending')}
      </p>
      <div className="flex gap-2">
        <Button size="sm" disabled={isBusy} onClick={() => act('refresh')}>
          {t(isBusy ? 'settings.contextUpdating' : 'settings.contextUpdate')}
        </Button>
        {!status.deferred && (
          <Button size="sm" variant="outline" disabled={isBusy} onClick={() => act('later')}>
            {t('settings.contextUpdateLater')}
          </Button>
        )}
      </div>
    </section>
  );
}
