import { X } from 'lucide-react';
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
  return (
    <Tabs
      className="tab-strip"
      value={pane.activeTabId}
      onValueChange={(tabId) => commands.onSelect(pane.id, tabId)}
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

function Tab({ tab, isSelected, isRunning, isLanding, onClick, commands }: TabProps) {
  const t = useT();
  const label = tabLabel(tab);
  const Icon = tabIcon[tab.kind];
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the mouse's short cuts; the menus do the same by keyboard
    <div
      className="tab"
      data-tab={tab.id}
      data-landing={isLanding || undefined}
      data-selected={isSelected || undefined}
      draggable
      onMouseDown={(event) => event.button === 1 && event.preventDefault()}
      onAuxClick={(event) => event.button === 1 && commands.onClose(tab)}
      onDragStart={(event) => {
        event.dataTransfer.setData(TAB_TYPE, tab.id);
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
      <Button
        variant="ghost"
        size="icon-sm"
        className="tab-close"
        tabIndex={isSelected ? 0 : -1}
        aria-label={t('common.PanesCloseTemplate78', { value1: label })}
        onClick={() => commands.onClose(tab)}
      >
        <X />
      </Button>
    </div>
  );
}
