/*
 * Shows one failed connection of the current workspace in a fixed corner, or `otherwise` when
 * there is none to tell of. The failure is picked anew on each render from the run store, which
 * also holds what was dismissed or overtaken. Closing the notice and opening the connection both
 * go through `runs.dismiss`, and opening then tells the parent which hosting, and if possible
 * which website, to show.
 */
import { X } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Hosting } from '../../shared/cloud/index.ts';
import { asksForExtension } from '../../shared/extension-release.ts';
import { useExtension } from '../browser-extension/index.ts';
import { AddExtension, Button, IconButton } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import { useStore, useWorkspace } from '../window/index.ts';
import type { RunStore } from './run-store.ts';

type FailureNoticeProps = {
  runs: RunStore;
  hostings: readonly Hosting[];
  onOpen: (hostingId: string, siteId: string | undefined) => void;
  /** Stands in its corner while there is none. */
  otherwise: ReactNode;
};

/** Tells of the connection that has failed last, until the person has read it. Messages are written below it. */
export function FailureNotice({ runs, hostings, onOpen, otherwise }: FailureNoticeProps) {
  const t = useT();
  const { orgId, data } = useWorkspace();
  const { states, dismissed, overtaken } = useStore(runs);
  // The last match in the store's order wins, so once it is dismissed an earlier failure that
  // still qualifies takes its place. The check against `hostings` also ensures that the name
  // looked up further down exists.
  const state = [...states.values()].findLast(
    (run) =>
      run.status === 'failed' &&
      run.orgId === orgId &&
      !dismissed.has(run.runId) &&
      !overtaken.has(run.runId) &&
      hostings.some(({ id }) => id === run.hostingId),
  );
  // Hooks must run in the same order on every render, so this one stands before the early return
  // and is given false when there is nothing to show.
  const { problem } = useExtension(state !== undefined);
  if (!state) return otherwise;
  const { runId, hostingId, purpose, targetDomain, message } = state;
  const isWebsite = purpose === 'website';

  function open() {
    const site = data.sites.find(
      ({ hosting_id, url }) =>
        isWebsite && hosting_id === hostingId && URL.parse(url)?.hostname === targetDomain,
    );
    runs.dismiss(runId);
    onOpen(hostingId, site?.id);
  }

  // The extension's problem gets its own line only where it differs from the run's message, so the
  // same sentence is not told twice.
  return (
    <section
      role="status"
      aria-live="polite"
      aria-label={t(
        isWebsite
          ? 'websites.hostingrunsWebsiteConnectionFailed'
          : 'websites.hostingrunsHostingConnectionFailed',
      )}
      className="fixed end-4 top-20 z-40 flex w-80 flex-col items-start gap-2 rounded-lg border border-line bg-raised p-4"
    >
      <header className="flex w-full items-center justify-between">
        <h2 className="font-semibold text-strong">{t('common.hostingrunsConnectionFailed')}</h2>
        <IconButton
          label={t('common.hostingrunsDismissConnectionNotification')}
          onClick={() => runs.dismiss(runId)}
        >
          <X />
        </IconButton>
      </header>
      <p className="truncate text-strong">
        {isWebsite ? targetDomain : hostings.find(({ id }) => id === hostingId)?.name}
      </p>
      <p>{errorText(message)}</p>
      {problem && problem !== message && <p>{errorText(problem)}</p>}
      <div className="flex flex-wrap gap-2">
        {(problem || asksForExtension(message)) && <AddExtension size="sm" />}
        <Button variant="outline" size="sm" onClick={open}>
          {t('common.hostingrunsViewConnection')}
        </Button>
      </div>
    </section>
  );
}
