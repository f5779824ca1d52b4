import { type CSSProperties, type ReactNode, useRef } from 'react';
import { useT } from '../../language/index.ts';
import {
  geometry,
  type Rectangle,
  SPLIT_RATIO,
  WHOLE_AREA,
  type WorkbenchLayout,
  type WorkbenchSplit,
  type WorkbenchTab,
} from '../layout/index.ts';
import type { PaneCommands } from './commands.ts';
import { ResizeHandle } from './resize-handle.tsx';
import { type EmbeddedChat, Surfaces } from './surfaces.tsx';
import { TabBar } from './tab-bar.tsx';
import { tabOrder } from './tab-order.ts';
import { useAreaSize } from './use-area-size.ts';
import { useSelectedTabsInView } from './use-selected-tabs-in-view.ts';

/** Below this width of the area only the active pane is drawn. */
const COMPACT_WIDTH = 620;

type WorkbenchPanesProps = PaneCommands & {
  layout: WorkbenchLayout;
  /** While false the area is hidden, and everything in it stays as it is. */
  visible: boolean;
  embeddedChat?: EmbeddedChat;
  runningTabs: ReadonlySet<string>;
  renderTab: (tab: WorkbenchTab, shown: boolean) => ReactNode;
};

/** The selected view: its panes with their tabs, and the surfaces of the tabs of all views. */
export function WorkbenchPanes({
  layout,
  visible,
  embeddedChat,
  runningTabs,
  renderTab,
  ...commands
}: WorkbenchPanesProps) {
  const t = useT();
  const area = useRef<HTMLDivElement>(null);
  const size = useAreaSize(area);
  const view = layout.views[layout.selectedSite];
  useSelectedTabsInView(area, visible, layout, size.width);
  if (!view) return null;

  const compact = size.width < COMPACT_WIDTH;
  const all = geometry(view.root);
  const drawnPanes = compact
    ? all.panes
        .filter(({ pane }) => pane.id === view.activePaneId)
        .map(({ pane }) => ({ pane, rect: WHOLE_AREA }))
    : all.panes;

  return (
    <div ref={area} className="panes" data-hidden={!visible || undefined}>
      {drawnPanes.map(({ pane, rect }, index) => (
        <section
          key={pane.id}
          className="pane"
          aria-label={t('common.PanesWorkspacePaneTemplate76', { value1: index + 1 })}
          data-active={pane.id === view.activePaneId || undefined}
          style={{
            ...tabOrder(2 * index),
            left: `${rect.x}%`,
            top: `${rect.y}%`,
            width: `${rect.width}%`,
            height: `${rect.height}%`,
          }}
        >
          <TabBar
            pane={pane}
            number={index + 1}
            view={view}
            compact={compact}
            runningTabs={runningTabs}
            commands={commands}
          />
        </section>
      ))}
      <Surfaces
        layout={layout}
        drawnPanes={drawnPanes}
        activePaneId={view.activePaneId}
        visible={visible}
        embeddedChat={embeddedChat}
        onSelect={commands.onSelect}
        renderTab={renderTab}
      />
      {!compact &&
        all.splits.map(({ split, rect }, index) => (
          <ResizeHandle
            key={split.id}
            label={t('common.PanesResizeSplitTemplate79', { value1: index + 1 })}
            axis={split.axis}
            value={split.ratio}
            least={SPLIT_RATIO.least}
            most={SPLIT_RATIO.most}
            scale={ratioPerPixel(split, rect, size)}
            onChange={(ratio) => commands.onResize(split.id, ratio)}
            style={handlePlace(split, rect)}
          />
        ))}
    </div>
  );
}

/** Makes a pointer's way along the whole split a change of the ratio by 1. */
function ratioPerPixel(
  { axis }: WorkbenchSplit,
  rect: Rectangle,
  area: { width: number; height: number },
) {
  const extent = axis === 'horizontal' ? area.width * rect.width : area.height * rect.height;
  return extent === 0 ? 1 : 100 / extent;
}

const handlePlace = ({ axis, ratio }: WorkbenchSplit, rect: Rectangle): CSSProperties =>
  axis === 'horizontal'
    ? {
        left: `calc(${rect.x + rect.width * ratio}% - 2px)`,
        top: `${rect.y}%`,
        height: `${rect.height}%`,
      }
    : {
        top: `calc(${rect.y + rect.height * ratio}% - 2px)`,
        left: `${rect.x}%`,
        width: `${rect.width}%`,
      };
