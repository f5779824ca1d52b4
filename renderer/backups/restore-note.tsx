import { useEffect, useState } from 'react';
import { copyRequests } from '../../shared/cloud/index.ts';
import { ask, useRemote } from '../cloud/index.ts';
import { Alert, AlertDescription, Button, Failure } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { useOperation } from '../window/index.ts';

const LOOK_EVERY = 3000;

const SENTENCES = {
  running: 'websites.restoreRunning',
  puttingBack: 'websites.restorePuttingBack',
  back: 'websites.restoreBack',
  before: 'websites.restoreBefore',
  shut: 'websites.restoreShut',
  closed: 'websites.restoreClosed',
} as const;

interface RestoreNoteProps {
  orgId: string;
  site: { id: string; name: string };
  chatId: string;
  /** Its agent could not say itself how it went. */
  isCutOff: boolean;
}

/**
 * How a website stands that this conversation was bringing back from its backup, when that or its reply ended early. One
 * that is closed since then is so in all of its conversations, until it has been put back.
 */
export function RestoreNote({ orgId, site, chatId, isCutOff }: RestoreNoteProps) {
  const t = useT();
  const place = { org: orgId, site: site.id };
  const { value, reload } = useRemote(copyRequests.lastRestore, place);
  const { isBusy, failure, operate } = useOperation();
  const [isOpened, setOpened] = useState(false);
  const isClosed = value?.last?.state === 'closed';
  const isPuttingBack = value?.last?.state === 'puttingBack';
  // Whoever has pressed the button reads how it went.
  const concernsAll = isClosed || isPuttingBack || isOpened;
  const last = concernsAll || value?.last?.chatId === chatId ? value?.last : undefined;
  const isUnderWay = isPuttingBack || last?.state === 'running';
  useEffect(() => {
    if (!isUnderWay) return;
    const looking = setInterval(reload, LOOK_EVERY);
    return () => clearInterval(looking);
  }, [isUnderWay, reload]);
  if (!last || !(concernsAll || isCutOff || last.isUntold)) return null;

  const putBack = () =>
    operate(async () => {
      await ask(copyRequests.putBack, place);
      setOpened(true);
      await reload();
    });
  return (
    <Alert role="status">
      <AlertDescription className="flex flex-col items-start gap-2">
        <p className={isClosed ? 'text-warn' : undefined}>
          {t(SENTENCES[last.state], { website: site.name })}
        </p>
        {isClosed && (
          <Button size="sm" disabled={isBusy} onClick={putBack}>
            {t('websites.restorePutBack')}
          </Button>
        )}
        <Failure text={errorText(failure)} />
      </AlertDescription>
    </Alert>
  );
}
