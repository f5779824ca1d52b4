import { PanelLeft } from 'lucide-react';
import type { ReactNode } from 'react';
import {
  focusShown,
  IconButton,
  Sheet,
  SheetContent,
  SheetDescription,
  SheetTitle,
} from '../kit/index.ts';
import { useT } from '../language/index.ts';
import { COLUMN_WIDTH } from './layout/index.ts';
import { ResizeHandle } from './panes/index.ts';
import { useWorkbench, useWorkbenchState } from './use-workbench.ts';

export function NavigationPanel({ children }: { children: ReactNode }) {
  const workbench = useWorkbench();
  const width = useWorkbenchState(({ layout }) => layout.leftWidth);
  const t = useT();
  return (
    <aside
      className="side-panel"
      style={{ width }}
      aria-label={t('common.WorkbenchWorkspaceNavigation')}
    >
      <header className="side-title pl-[66px]">
        <span className="flex-1 truncate font-semibold text-strong">Trellane</span>
        <IconButton
          label={t('common.WorkbenchToggleNavigation')}
          data-ui-action="toggle-navigation"
          onClick={workbench.side.toggleLeft}
        >
          <PanelLeft />
        </IconButton>
      </header>
      {children}
      <ResizeHandle
        label={t('common.WorkbenchResizeNavigation')}
        axis="horizontal"
        value={width}
        least={COLUMN_WIDTH.least}
        most={COLUMN_WIDTH.most}
        onChange={(leftWidth) => workbench.update((layout) => ({ ...layout, leftWidth }))}
        className="inset-y-0 -right-0.5"
      />
    </aside>
  );
}

/** Stands in for the panel where the window has no room. */
export function NavigationDrawer({ open, children }: { open: boolean; children: ReactNode }) {
  const t = useT();
  const { side } = useWorkbench();
  return (
    <Sheet open={open} onOpenChange={side.setLeftDrawer}>
      <SheetContent
        side="left"
        showCloseButton={false}
        className="w-[min(320px,90vw)] gap-0 p-0"
        onCloseAutoFocus={(event) => {
          // What was chosen may have the focus by now.
          const hasFocus = document.activeElement !== document.body;
          if (hasFocus || focusShown('[data-ui-action="toggle-navigation"]'))
            event.preventDefault();
        }}
      >
        <SheetTitle className="sr-only">{t('common.WorkbenchWorkspaceNavigation')}</SheetTitle>
        <SheetDescription className="sr-only">
          {t('common.WorkbenchWebsitesConversationsAndSettings')}
        </SheetDescription>
        {/* The system's window buttons lie here. */}
        <div className="side-title" />
        {children}
      </SheetContent>
    </Sheet>
  );
}
