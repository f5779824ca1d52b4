import {
  COLUMN_WIDTH,
  GENERAL,
  type TabKind,
  type TerminalProgram,
  type WorkbenchLayout,
  type WorkbenchPane,
  type WorkbenchTab,
  type WorkbenchView,
} from './records.ts';

// Stored in English; translated where a label is drawn.
export const defaultTitles: Record<TabKind, string> = {
  chat: 'New conversation',
  terminal: 'Terminal',
  context: 'Website context',
  skill: 'Website context',
};

const programTitles: Record<TerminalProgram, string> = {
  shell: 'Shell',
  'claude-code': 'Claude Code',
  codex: 'Codex',
};

export const terminalTitle = (program: TerminalProgram) => programTitles[program];

export const newTab = (siteId: string, kind: TabKind = 'chat'): WorkbenchTab => ({
  id: crypto.randomUUID(),
  siteId,
  kind,
  title: defaultTitles[kind],
});

export const newTerminalTab = (siteId: string, program: TerminalProgram): WorkbenchTab => ({
  ...newTab(siteId, 'terminal'),
  title: terminalTitle(program),
  terminalProgram: program,
  startedAt: Date.now(),
});

/** A pane with one new conversation. */
export function newPane(siteId: string): WorkbenchPane {
  const tab = newTab(siteId);
  return { kind: 'pane', id: crypto.randomUUID(), tabs: [tab], activeTabId: tab.id };
}

export function newView(siteId: string): WorkbenchView {
  const pane = newPane(siteId);
  return { root: pane, activePaneId: pane.id };
}

export const initialLayout = (): WorkbenchLayout => ({
  version: 1,
  selectedSite: GENERAL,
  leftWidth: COLUMN_WIDTH.left,
  rightWidth: COLUMN_WIDTH.right,
  leftOpen: true,
  rightOpen: true,
  views: { [GENERAL]: newView(GENERAL) },
});
