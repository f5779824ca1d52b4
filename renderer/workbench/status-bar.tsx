/*
 * Draws the bar with the chosen AI and its model, whether it is at work, the state of updates and
 * the app's version. Its values come from shared hooks, and the one action, a press on the AI, is
 * left to the caller.
 */
import { service } from '../cloud/index.ts';
import { classes } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import { thisComputer } from '../this-computer/index.ts';
import { UpdateStatusIndicator, useUpdateState } from '../updates/index.ts';
import { useAi, useStore, useWindowState } from '../window/index.ts';

export function StatusBar({ onSettings }: { onSettings: () => void }) {
  const t = useT();
  const { providers, selection, isKnown, isAwaited } = useAi();
  const busy = useWindowState((state) => state.busy);
  const { isAway } = useStore(service);
  // Stays undefined when nothing is selected, when the selected provider is not in the list, or
  // when it is not connected. In each case the dot loses its colour and the text asks to connect
  // an AI.
  const connected = providers.find((tool) => tool.id === selection?.provider && tool.connected);
  return (
    <footer className="status-bar">
      {isKnown && !isAwaited && thisComputer().runsAi && (
        <button type="button" onClick={onSettings}>
          <span className={classes('status-dot', connected && 'bg-ok')} />
          <span className="truncate">
            {connected && selection
              ? `${ownedCopy(connected.label)} · ${selection.model}`
              : t('common.WorkbenchConnectYourAI')}
          </span>
        </button>
      )}
      {/* A screen reader hears it from the conversation itself. */}
      <span>
        {busy && t('common.WorkbenchResponding')}
        {isKnown && !busy && !isAway && t('common.WorkbenchReady')}
      </span>
      <UpdateStatusIndicator />
      <StatusVersion />
    </footer>
  );
}

function StatusVersion() {
  const t = useT();
  // Until a version is known, nothing is drawn in its place.
  const version = useUpdateState()?.appVersion;
  if (!version) return null;
  return (
    <span
      className="ml-auto"
      title={t('common.WorkbenchTrellaneByBrightfenVersionTemplate89', { value1: version })}
    >
      v{version}
    </span>
  );
}
