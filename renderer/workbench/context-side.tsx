import { PanelRight } from 'lucide-react';
import { type ReactNode, useEffect, useRef } from 'react';
import { IconButton } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { COLUMN_WIDTH } from './layout/index.ts';
import { ResizeHandle } from './panes/index.ts';
import { useWorkbench, useWorkbenchState } from './use-workbench.ts';

type ContextSideProps = {
  /** On the pages that set up a website the side lists the setup chats. */
  isOnboarding: boolean;
  /** The place of the list of setup chats, when it is there. */
  setupChats: (element: HTMLElement | null) => void;
  children: ReactNode;
};

export function ContextPanel(side: ContextSideProps) {
  const t = useT();
  const workbench = useWorkbench();
  const width = useWorkbenchState(({ layout }) => layout.rightWidth);
  return (
    <aside
      className="side-panel"
      style={{ width: `min(${width}px, 30vw)` }}
      aria-label={
        side.isOnboarding ? t('common.WorkbenchSetupChats') : t('common.WorkbenchWebsiteExplorer')
      }
    >
      <ResizeHandle
        label={t('common.WorkbenchResizeWebsiteContext')}
        axis="horizontal"
        value={width}
        least={COLUMN_WIDTH.least}
        most={COLUMN_WIDTH.most}
        scale={-1}
        onChange={(rightWidth) => workbench.update((layout) => ({ ...layout, rightWidth }))}
        className="inset-y-0 -left-0.5"
      />
      <ContextSide {...side} onHide={workbench.side.toggleRight} />
    </aside>
  );
}

/** Stands in for the panel where the window has no room, above the page. */
export function ContextDrawer({ size, ...side }: ContextSideProps & { size: 'brief' | 'whole' }) {
  const t = useT();
  const onHide = useWorkbench().side.closeRightDrawer;
  const drawer = useRef<HTMLElement>(null);
  useEffect(() => {
    if (size === 'brief') return;
    const field = drawer.current?.querySelector<HTMLElement>('input, textarea');
    (field ?? drawer.current)?.focus();
  }, [size]);
  return (
    <section
      ref={drawer}
      tabIndex={-1}
      className="context-drawer"
      data-chats={side.isOnboarding ? size : undefined}
      aria-label={
        side.isOnboarding ? t('common.WorkbenchSetupChats') : t('common.WorkbenchWebsiteContext')
      }
      onKeyDown={(event) => {
        if (event.key !== 'Escape' || event.defaultPrevented) return;
        event.preventDefault();
        event.stopPropagation();
        onHide();
      }}
    >
      <ContextSide {...side} onHide={onHide} />
    </section>
  );
}

function ContextSide({
  isOnboarding,
  onHide,
  setupChats,
  children,
}: ContextSideProps & { onHide: () => void }) {
  const t = useT();
  return (
    <>
      <header className="side-title">
        <h2 className="flex-1 truncate font-semibold text-strong">
          {isOnboarding ? t('common.WorkbenchSetupChats') : t('common.WorkbenchContext')}
        </h2>
        <IconButton
          label={
            isOnboarding
              ? t('common.WorkbenchHideSetupChats')
              : t('common.WorkbenchHideWebsiteContext')
          }
          onClick={onHide}
        >
          <PanelRight />
        </IconButton>
      </header>
      {isOnboarding ? (
        <div ref={setupChats} className="min-h-0 flex-1 overflow-auto" />
      ) : (
        <div className="min-h-0 flex-1 overflow-auto">{children}</div>
      )}
    </>
  );
}
