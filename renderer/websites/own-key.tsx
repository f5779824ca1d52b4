import { type ReactNode, useEffect } from 'react';
import { teamRequests, websiteRequests } from '../../shared/cloud/index.ts';
import { ask, tellChanged } from '../cloud/index.ts';
import { BusyText, Button, Failure } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { useOperation, useWindowStore, useWorkspace } from '../window/index.ts';

const LOOK_EVERY = 5000;

/** The key that opens one website on its server and no other. It is made, or checked, where the person asks for it. */
export function useOwnKey(siteId: string) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const store = useWindowStore();
  const { isBusy, failure, operate } = useOperation();
  const key = data.website_keys.find(({ site_id }) => site_id === siteId);
  const site = data.sites.find(({ id }) => id === siteId);
  const hosting = data.hosting.find(({ id }) => id === site?.hosting_id);
  const isOffered = hosting !== undefined && data.website_key_providers.includes(hosting.provider);

  // A slow server is still looked at when the service has answered.
  const isChecking = key?.state === 'checking';
  useEffect(() => {
    if (!isChecking) return;
    const looking = setInterval(() => store.refresh({ silent: true }), LOOK_EVERY);
    return () => clearInterval(looking);
  }, [isChecking, store]);

  const check = () =>
    operate(async () => {
      const place = { org: orgId, site: siteId, body: {} };
      const { state, reason } = await ask(websiteRequests.checkKey, place);
      // With a key of its own it can be shared without its hosting.
      tellChanged(teamRequests.memberAccess, { org: orgId });
      await store.refresh();
      // One that shares its server needs none, and is told so by its state.
      if (state === 'failed' && reason) throw new Error(reason);
    }, t('websites.WebsiteKeyRowTheWebsiteKeyCouldNotBe'));

  return {
    key,
    /** Its hosting has such keys. */
    isOffered,
    canCheck: isOffered && site?.status === 'verified',
    isBusy,
    failure,
    check,
  };
}

type LacksOwnKeyProps = {
  site: { id: string; name: string };
  /** What can be said where the website can't have a key of its own. */
  children?: ReactNode;
};

/** Why one website can't be shared without its hosting, and the button that changes it. */
export function LacksOwnKey({ site, children }: LacksOwnKeyProps) {
  const t = useT();
  const { key, isOffered, canCheck, isBusy, failure, check } = useOwnKey(site.id);
  const isInseparable = key?.state === 'not-isolated';
  const hasFailed = key && !['verified', 'checking', 'not-isolated'].includes(key.state);
  const idle = t(key ? 'websites.WebsiteKeyRowCheckAgain' : 'websites.WebsiteKeyRowCreateKey');
  const working = t('websites.WebsiteKeyRowChecking');
  return (
    <div className="flex flex-col items-start gap-1 text-muted">
      {isInseparable || !isOffered ? (
        <>
          <p>
            {isInseparable ? ownedCopy(key.reason ?? '') : t('websites.ownKeysNotOffered')}{' '}
            {t('websites.notSharedAlone')}
          </p>
          {children}
        </>
      ) : (
        <p>
          {(key?.state === 'checking' && key.reason && ownedCopy(key.reason)) ||
            t(canCheck ? 'websites.sharedAloneWithKey' : 'websites.sharedAloneOnceConnected')}
        </p>
      )}
      {canCheck && (
        <Button
          variant="outline"
          size="sm"
          disabled={isBusy}
          aria-label={`${isBusy ? working : idle}: ${site.name}`}
          onClick={check}
        >
          <BusyText busy={isBusy} idle={idle} working={working} />
        </Button>
      )}
      <Failure text={failure || (hasFailed && !isBusy && key.reason)} />
    </div>
  );
}
