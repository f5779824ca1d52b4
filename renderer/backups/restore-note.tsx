import { useEffect } from 'react';
import { copyRequests } from '../../shared/cloud/index.ts';
import { useRemote } from '../cloud/index.ts';
import { Alert, AlertDescription } from '../kit/index.ts';
import { useT } from '../language/index.ts';

const LOOK_EVERY = 3000;

const SENTENCES = {
  running: 'websites.restoreRunning',
  puttingBack: 'websites.restorePuttingBack',
  back: 'websites.restoreBack',
  before: 'websites.restoreBefore',
  shut: 'websites.restoreShut',
} as const;

interface RestoreNoteProps {
  orgId: string;
  site: { id: string; name: string };
  chatId: string;
  /** Its agent could not say itself how it went. */
  isCutOff: boolean;
}

/**
 * How a website stands that this conversation was bringing back from its backup, when that or its reply ended early. Where
 * that has left it closed, every page says so already.
 */
export function RestoreNote({ orgId, site, chatId, isCutOff }: RestoreNoteProps) {
  const t = useT();
  const { value, reload } = useRemote(copyRequests.lastRestore, { org: orgId, site: site.id });
  const last = value?.last?.chatId === chatId ? value.last : undefined;
  const isUnderWay = last && !['back', 'before', 'shut'].includes(last.state);
  useEffect(() => {
    if (!isUnderWay) return;
    const looking = setInterval(reload, LOOK_EVERY);
    return () => clearInterval(looking);
  }, [isUnderWay, reload]);
  if (!last || last.state === 'closed' || !(isCutOff || last.isUntold)) return null;
  return (
    <Alert role="status">
      <AlertDescription>{t(SENTENCES[last.state], { website: site.name })}</AlertDescription>
    </Alert>
  );
}
