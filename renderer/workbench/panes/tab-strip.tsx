/*
 * Draws a pane's tabs as a draggable list, with the close buttons as siblings after that list.
 * Since a button is not inside its tab, two things tie them together: a shared CSS anchor name
 * places the button on the tab, and a shared data-tab id lets the strip know which tab the pointer
 * is over. Selecting and closing go out through commands; the pointed tab is the one piece of
 * state kept here.
 */
import { X } from 'lucide-react';
import { type MouseEvent, type PointerEvent, useState } from 'react';
import { Button, Tabs, TabsList, TabsTrigger } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import type { WorkbenchPane, WorkbenchTab } from '../layout/index.ts';
import type { PaneCommands } from './commands.ts';
import { surfaceId, tabIcon, tabLabel, triggerId } from './tab-label.ts';
import { TAB_TYPE } from './use-tab-drop.ts';

type TabStripProps = {
  pane: WorkbenchPane;
  /** The pane's number in the interface. */
  number: number;
  isActivePane: boolean;
  runningTabs: ReadonlySet<string>;
  /** The tab before which a dragged one will land, or "end". */
  landing: string | undefined;
  commands: PaneCommands;
};

export function TabStrip({
  pane,
  number,
  isActivePane,
  runningTabs,
  landing,
  commands,
}: TabStripProps) {
  const t = useT();
  // Kept as state because a hover style on the tab would end when the pointer passes to its close
  // button. Both carry the same data-tab, so the id stays the same on that way; over the space
  // between tabs it becomes undefined.
  const [pointedTab, setPointedTab] = useState<string>();
  return (
    <Tabs
      className="tab-strip"
      value={pane.activeTabId}
      onValueChange={(tabId) => commands.onSelect(pane.id, tabId)}
      onPointerOver={(event) => setPointedTab(tabUnder(event))}
      onPointerLeave={() => setPointedTab(undefined)}
    >
      <TabsList
        className="tab-list"
        data-landing={landing === 'end' || undefined}
        aria-label={t('common.PanesTabsInPaneTemplate77', { value1: number })}
      >
        {pane.tabs.map((tab) => (
          <Tab
            key={tab.id}
            tab={tab}
            isSelected={tab.id === pane.activeTabId}
            isRunning={runningTabs.has(tab.id)}
            isLanding={landing === tab.id}
            // The strip itself tells of a change only, not of a click on the selected tab.
            onClick={() => isActivePane || commands.onSelect(pane.id, tab.id)}
            commands={commands}
          />
        ))}
      </TabsList>
      {/* Beside the list, which for a screen reader holds tabs only; each lies on its tab. */}
      {pane.tabs.map((tab) => (
        <CloseButton
          key={tab.id}
          tab={tab}
          isSelected={tab.id === pane.activeTabId}
          isPointedAt={tab.id === pointedTab}
          onClose={commands.onClose}
        />
      ))}
    </Tabs>
  );
}

type TabProps = {
  tab: WorkbenchTab;
  isSelected: boolean;
  isRunning: boolean;
  isLanding: boolean;
  onClick: () => void;
  commands: PaneCommands;
};

/**
 * The outer div takes the drag, the middle button and the anchor; the TabsTrigger inside it takes
 * selection and the link to the surface.
 */
function Tab({ tab, isSelected, isRunning, isLanding, onClick, commands }: TabProps) {
  const t = useT();
  const label = tabLabel(tab);
  // Capitalised because JSX reads a lower-case name as an HTML element.
  const Icon = tabIcon[tab.kind];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the mouse's short cuts; the menus do the same by keyboard
    <div
      className="tab"
      data-tab={tab.id}
      data-landing={isLanding || undefined}
      data-selected={isSelected || undefined}
      style={{ anchorName: anchorOf(tab) }}
      draggable
      {...closedByMiddleButton(() => commands.onClose(tab))}
      onDragStart={(event) => {
        // The id travels under TAB_TYPE, the type useTabDrop looks for. While a drag hangs over
        // the bar, the browser lets a page read the types but not the data, so the type alone must
        // tell a tab from other things.
        event.dataTransfer.setData(TAB_TYPE, tab.id);
        // Must agree with the dropEffect set in useTabDrop, or the browser refuses the drop.
        event.dataTransfer.effectAllowed = 'move';
      }}
    >
      <TabsTrigger
        value={tab.id}
        id={triggerId(tab.id)}
        aria-controls={surfaceId(tab.id)}
        title={label}
        onClick={onClick}
      >
        <Icon />
        <span className="truncate">{label}</span>
        {isRunning && (
          <span
            role="status"
            className="tab-running"
            aria-label={t('common.PanesResponseRunning')}
          />
        )}
      </TabsTrigger>
    </div>
  );
}

type CloseButtonProps = {
  tab: WorkbenchTab;
  isSelected: boolean;
  isPointedAt: boolean;
  onClose: (tab: WorkbenchTab) => void;
};

/**
 * Only the selected tab's button is reached with the Tab key; the others have tabIndex -1, so the
 * keyboard need not pass a button for each tab. The middle button is handled here again because
 * this button lies outside the tab's div.
 */
function CloseButton({ tab, isSelected, isPointedAt, onClose }: CloseButtonProps) {
  const t = useT();
  return (
    <Button
      variant="ghost"
      size="icon-sm"
      className="tab-close"
      data-tab={tab.id}
      data-shown={isSelected || isPointedAt || undefined}
      style={{ positionAnchor: anchorOf(tab) }}
      tabIndex={isSelected ? 0 : -1}
      aria-label={t('common.PanesCloseTemplate78', { value1: tabLabel(tab) })}
      onClick={() => onClose(tab)}
      {...closedByMiddleButton(() => onClose(tab))}
    >
      <X />
    </Button>
  );
}

/**
 * Tab and CloseButton must build the same name, or the button loses its place. Escaping keeps an
 * id with special characters valid in CSS: "a:1" gives "--tab-a\:1".
 */
const anchorOf = ({ id }: WorkbenchTab) => `--${CSS.escape(triggerId(id))}`;

const tabUnder = ({ target }: PointerEvent) =>
  (target as Element).closest<HTMLElement>('[data-tab]')?.dataset.tab;

const closedByMiddleButton = (close: () => void) => ({
  // Else the browser begins to scroll.
  onMouseDown: (event: MouseEvent) => event.button === 1 && event.preventDefault(),
  // This event also comes for the right button (2), which must not close the tab, so the number is
  // checked.
  onAuxClick: (event: MouseEvent) => event.button === 1 && close(),
});
