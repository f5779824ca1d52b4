import { useEffect, useState } from 'react';
import { Button, Failure } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { appDownload, thisComputer } from '../this-computer/index.ts';
import { useOperation } from '../window/index.ts';
import { useHandoff } from './use-handoff.ts';

const platform = () => (thisComputer().system === 'windows' ? 'Windows' : 'Mac');

/** Takes a person who has joined a workspace on into the desktop app. */
export function DesktopHandoff({ workspaceId, siteId }: { workspaceId: string; siteId?: string }) {
  const t = useT();
  const { handoff, openApp } = useHandoff();
  const { isBusy, failure, operate } = useOperation();
  const download = appDownload();
  const isThere = useAvailable(download);
  return (
    <>
      <p>{t('onboarding.continueInApp')}</p>
      {isThere && (
        <Button asChild>
          <a href={download}>{t('onboarding.downloadApp', { platform: platform() })}</a>
        </Button>
      )}
      {isThere === false && (
        <p role="status" className="text-muted">
          {t('onboarding.downloadUnavailable')}
        </p>
      )}
      <Button
        variant="outline"
        disabled={isBusy}
        onClick={() => operate(() => openApp(workspaceId, siteId))}
      >
        {t('onboarding.openApp')}
      </Button>
      {'id' in handoff && (
        <p role="status">
          {t(handoff.state === 'landed' ? 'onboarding.openedApp' : 'onboarding.waitingForApp')}
        </p>
      )}
      <Failure text={handoff.state === 'failed' ? handoff.error : failure} />
    </>
  );
}

/** Whether a file can be had; nothing until that is known. */
function useAvailable(path: string) {
  const [isThere, setThere] = useState<boolean>();
  useEffect(() => {
    let isWanted = true;
    fetch(path, { method: 'HEAD' })
      .then(
        ({ ok }) => ok,
        () => false,
      )
      .then((ok) => isWanted && setThere(ok));
    return () => {
      isWanted = false;
    };
  }, [path]);
  return isThere;
}
