/*
 * Draws the bar above one pane and joins two mouse behaviours on the same element:
 * useTabStripWindowDrag follows presses on the bar's empty part, and useTabDrop follows tabs
 * dragged over it and yields the landing that TabStrip marks. Beyond what those hooks keep, the
 * bar has no state. What it shows comes in through pane and view, and clicks and drops go out
 * through commands, so their effect is seen once new props arrive.
 */
import { Columns2, Command, PanelLeft, PanelRight, Rows2 } from 'lucide-react';
import { Button, IconButton } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import { MAX_PANES, panes, type WorkbenchPane, type WorkbenchView } from '../layout/index.ts';
import type { PaneCommands } from './commands.ts';
import { NewTabMenu, PaneActionsMenu } from './pane-menus.tsx';
import { TabStrip } from './tab-strip.tsx';
import { useTabDrop } from './use-tab-drop.ts';
import { useTabStripWindowDrag } from './use-tab-strip-window-drag.ts';

type TabBarProps = {
  pane: WorkbenchPane;
  /**
   * Counts from 1, not 0: the bar numbered 1 gets the workbench controls, and TabStrip puts the
   * number in its label.
   */
  number: number;
  view: WorkbenchView;
  compact: boolean;
  runningTabs: ReadonlySet<string>;
  commands: PaneCommands;
};

/** A pane's tabs and menus. The first pane's bar carries the controls of the whole workbench, too. */
export function TabBar({ pane, number, view, compact, runningTabs, commands }: TabBarProps) {
  const t = useT();
  const windowDrag = useTabStripWindowDrag();
  // A drop on a tab passes that tab's id, so the dragged one goes before it; a drop beside the
  // tabs passes undefined, which the strip marks as "end". These handlers share no event name with
  // windowDrag.handlers, so neither spread below overrides the other.
  const tabDrop = useTabDrop((tabId, beforeTabId) => commands.onMove(tabId, pane.id, beforeTabId));
  const isFirst = number === 1;
  // Counts the panes of the whole view, not of this bar; at the limit both split buttons are
  // disabled.
  const isFull = panes(view.root).length >= MAX_PANES;
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the mouse's short cuts; the menus do the same by keyboard
    <div
      className="tab-bar"
      data-first={isFirst || undefined}
      {...windowDrag.handlers}
      {...tabDrop.handlers}
      onDoubleClick={(event) => {
        // Refuses a double click on a tab, button or menu, and one that ends a window drag.
        if (!windowDrag.acceptsDoubleClick(event)) return;
        // onOpen is told a kind but no pane, so this pane is selected first. Passing its own
        // activeTabId keeps the tab it already shows.
        commands.onSelect(pane.id, pane.activeTabId);
        commands.onOpen('chat');
      }}
    >
      {isFirst && (
        <IconButton
          label={t('common.PanesToggleNavigation')}
          className="wb-icon reveal-navigation"
          data-ui-action="toggle-navigation"
          onClick={commands.onToggleNavigation}
        >
          <PanelLeft />
        </IconButton>
      )}
      <div className="tab-bar-room">
        <TabStrip
          pane={pane}
          number={number}
          isActivePane={pane.id === view.activePaneId}
          runningTabs={runningTabs}
          landing={tabDrop.landing}
          commands={commands}
        />
        <div className="tab-bar-controls">
          {isFirst && (
            <>
              <Button
                variant="ghost"
                size="sm"
                className="command-word wide-only"
                onClick={commands.onCommand}
              >
                {t('common.PanesCommand')}
              </Button>
              <IconButton
                label={t('common.PanesCommand')}
                className="command-icon wide-only"
                onClick={commands.onCommand}
              >
                <Command />
              </IconButton>
            </>
          )}
          <NewTabMenu pane={pane} commands={commands} />
          <PaneActionsMenu pane={pane} view={view} compact={compact} commands={commands} />
          {isFirst && (
            <>
              <IconButton
                label={t('common.PanesSplitWorkspaceRight')}
                className="wb-icon wide-only"
                disabled={isFull}
                onClick={() => commands.onSplit('horizontal')}
              >
                <Columns2 />
              </IconButton>
              <IconButton
                label={t('common.PanesSplitWorkspaceDown')}
                className="wb-icon wide-only"
                disabled={isFull}
                onClick={() => commands.onSplit('vertical')}
              >
                <Rows2 />
              </IconButton>
              <IconButton
                label={t('common.PanesToggleWebsiteContext')}
                data-ui-action="toggle-context"
                onClick={commands.onToggleContext}
              >
                <PanelRight />
              </IconButton>
            </>
          )}
        </div>
      </div>
    </div>
  );
}
