/*
 * Joins one emulator to one connection for as long as the view is mounted, and shows what the
 * connection reports. The effect opens both on the area element, and the connection sends its
 * changes back into the display state. From there they reach the controls, the alert and the area.
 * The controls call the connection through a ref, so a press reaches the one that is open at that
 * moment, or none.
 */
import { useEffect, useRef, useState } from 'react';
import type { TerminalProgram, TerminalScope } from '../../shared/bridge/index.ts';
import { Failure } from '../kit/index.ts';
import { ownedCopy, useT } from '../language/index.ts';
import {
  connectTerminal,
  openingDisplay,
  type TerminalConnection,
  type TerminalDisplay,
} from './connection.ts';
import { openEmulator } from './emulator.ts';
import { TerminalControls } from './terminal-controls.tsx';

export type OpenTerminal = (program: TerminalProgram, newConversation?: boolean) => void;

type TerminalSurfaceProps = TerminalScope & {
  initialProgram: TerminalProgram;
  /** Opens a program in a tab of its own, or shows the tab that has it. */
  openTerminal: OpenTerminal;
};

/** A website's terminal. Its program goes on while no view shows it. */
export function TerminalSurface({
  orgId,
  siteId,
  tabId,
  initialProgram,
  openTerminal,
}: TerminalSurfaceProps) {
  const t = useT();
  const [display, setDisplay] = useState<TerminalDisplay>(openingDisplay);
  // Its value means nothing; a new number only makes the effect close the old connection and open
  // another.
  const [attempt, setAttempt] = useState(0);
  const area = useRef<HTMLDivElement>(null);
  const connection = useRef<TerminalConnection>(undefined);

  // biome-ignore lint/correctness/useExhaustiveDependencies: each attempt begins anew
  useEffect(() => {
    const { trellane: bridge } = window;
    if (!bridge || !area.current) return;
    const opened = connectTerminal({
      bridge,
      scope: { orgId, siteId, tabId },
      initialProgram,
      emulator: openEmulator(area.current),
      // A change carries only some of the fields, so it is laid over the last display. The updater
      // form keeps several changes in a row from overwriting each other.
      show: (change) => setDisplay((last) => ({ ...last, ...change })),
    });
    connection.current = opened;
    // A tab that comes back into sight has often kept its size.
    const watches = [
      new ResizeObserver(opened.areaChanged),
      new IntersectionObserver(opened.areaChanged),
    ];
    for (const watch of watches) watch.observe(area.current);
    // The observers stop first, so that no change of the area reaches a connection that is closed.
    // The ref is emptied before closing, so the buttons find nothing to call.
    return () => {
      for (const watch of watches) watch.disconnect();
      connection.current = undefined;
      opened.close();
    };
  }, [orgId, siteId, tabId, initialProgram, attempt]);

  // When denied, the area is hidden but stays mounted, so that a retry still finds its element.
  const { state, error, denied } = display;
  const alert =
    ownedCopy(error) ||
    (state?.historyError && t('common.TerminalSurfaceTerminalHistoryCouldNotBeSaved'));
  return (
    <section
      aria-label={t('common.TerminalSurfaceLocalWebsiteTerminal')}
      className="flex h-full flex-col bg-bg"
    >
      <TerminalControls
        display={display}
        openTerminal={openTerminal}
        onStart={(program, resume) => void connection.current?.start(program, resume)}
        onStop={() => connection.current?.stop()}
        onRetry={() => {
          // The display has to start over as well: changes are merged into it, and an old error or
          // denial would otherwise stay until the new connection overwrites it.
          setDisplay(openingDisplay);
          setAttempt((last) => last + 1);
        }}
      />
      <Failure text={alert} className="m-2" />
      <div className="min-h-0 flex-1 py-2 pl-4" hidden={denied}>
        <div ref={area} className="h-full overflow-hidden bg-bg text-text" />
      </div>
    </section>
  );
}
