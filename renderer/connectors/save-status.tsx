/*
 * Turns the state of a save queue into either a failure with a retry button or a quiet status
 * line.
 */
import { Failure } from '../kit/index.ts';
import { errorText, useT } from '../language/index.ts';
import type { SaveState } from './save-queue.ts';

/** Whether the last change was saved, and another try where it was not. */
export function SaveStatus({ state }: { state: SaveState }) {
  const t = useT();
  if (state.kind === 'failed')
    return (
      <Failure
        text={t('connections.siteConnectorsNotSaved', { reason: errorText(state.reason) })}
        retry={state.retry}
        retryText={t('connections.siteConnectorsTryAgain')}
      />
    );
  // A kind that matches neither line leaves the paragraph empty but mounted, so the live region
  // exists before its text changes.
  return (
    <p role="status" className="text-muted">
      {state.kind === 'saving' && t('connections.siteConnectorsSaving')}
      {state.kind === 'saved' && t('connections.siteConnectorsSaved')}
    </p>
  );
}
