import { type CSSProperties, type ReactNode, useState } from 'react';
import { HeadingLevel, SaidOnce } from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import {
  embedsChat,
  type Rectangle,
  tabsOf,
  type WorkbenchLayout,
  type WorkbenchPane,
  type WorkbenchTab,
} from '../layout/index.ts';
import { RetainedSurface } from './retained-surface.tsx';
import { surfaceId, triggerId } from './tab-label.ts';
import { tabOrder } from './tab-order.ts';

/** A conversation that a screen shows inside an element of its own. */
export type EmbeddedChat = { chatId: string; target: HTMLElement };

type SurfacesProps = {
  layout: WorkbenchLayout;
  drawnPanes: readonly { pane: WorkbenchPane; rect: Rectangle }[];
  activePaneId: string;
  visible: boolean;
  embeddedChat: EmbeddedChat | undefined;
  onSelect: (paneId: string, tabId: string) => void;
  renderTab: (tab: WorkbenchTab, shown: boolean) => ReactNode;
};

/**
 * What every tab of every view shows. The surfaces are siblings, always in the order of their ids, and
 * only their style follows the layout: a page that changes the place of an element in the document
 * loses its scroll position, its selection and its frames.
 */
export function Surfaces({
  layout,
  drawnPanes,
  activePaneId,
  visible,
  embeddedChat,
  onSelect,
  renderTab,
}: SurfacesProps) {
  const t = useT();
  // Out of sight they keep their size: a text that breaks its lines anew loses its scroll position.
  const [places] = useState(() => new Map<string, CSSProperties>());
  const tabs = Object.values(layout.views)
    .flatMap(tabsOf)
    .sort((one, other) => (one.id < other.id ? -1 : 1));
  return tabs.map((tab) => {
    const target =
      embeddedChat && embedsChat(tab, embeddedChat.chatId) ? embeddedChat.target : undefined;
    const index = drawnPanes.findIndex(({ pane }) => pane.tabs.includes(tab));
    const drawn = drawnPanes[index];
    if (drawn) places.set(tab.id, placed(drawn.rect));
    const shown = Boolean(target) || drawn?.pane.activeTabId === tab.id;
    const activate = () => {
      if (drawn && drawn.pane.id !== activePaneId) onSelect(drawn.pane.id, tab.id);
    };
    return (
      <RetainedSurface key={tab.id} target={target} style={tabOrder(2 * index + 1)}>
        <div
          id={surfaceId(tab.id)}
          className="surface"
          data-shown={shown || undefined}
          // biome-ignore lint/a11y/noNoninteractiveTabindex: a panel without a control is scrolled by keyboard
          tabIndex={0}
          style={target ? undefined : places.get(tab.id)}
          {...(target
            ? { role: 'region', 'data-embedded': true, 'aria-label': t('common.PanesSetupChat') }
            : { role: 'tabpanel', 'aria-labelledby': triggerId(tab.id) })}
          onFocusCapture={activate}
          onPointerDownCapture={activate}
        >
          <HeadingLevel value={3}>
            <SaidOnce>{renderTab(tab, Boolean(target) || (shown && visible))}</SaidOnce>
          </HeadingLevel>
        </div>
      </RetainedSurface>
    );
  });
}

const placed = ({ x, y, width, height }: Rectangle): CSSProperties => ({
  top: `calc(${y}% + var(--tab-bar))`,
  left: `${x}%`,
  width: `${width}%`,
  height: `calc(${height}% - var(--tab-bar))`,
});
