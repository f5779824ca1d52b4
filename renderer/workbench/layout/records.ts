import type { TerminalProgram } from '../../../shared/bridge/index.ts';

export type { TerminalProgram };

/** The key of the view for the workspace as a whole, beside those of its websites. */
export const GENERAL = 'general';

/** Of a workspace: those of the websites chosen last. */
export const MAX_VIEWS = 100;
export const MAX_PANES = 4;
/** Of a pane and, by the workbench's own rule, of a whole view. */
export const MAX_TABS = 32;
export const COLUMN_WIDTH = { least: 220, most: 500, left: 270, right: 300 };
/** The share of a split's first side. */
export const SPLIT_RATIO = { least: 0.2, most: 0.8 };

export type TabKind = 'chat' | 'terminal' | 'context' | 'skill';

export type WorkbenchTab = {
  /** Unchanged for the tab's whole life, also when it moves; terminals are asked for by it. */
  id: string;
  /** The key of the view that holds the tab. */
  siteId: string;
  kind: TabKind;
  title: string;
  /** Absent until a new conversation has been created. */
  chatId?: string;
  skillId?: string;
  /** Absent for the plain website context. */
  documentPath?: string;
  /** Absent counts as "shell". */
  terminalProgram?: TerminalProgram;
  startedAt?: number;
};

export type WorkbenchPane = {
  kind: 'pane';
  id: string;
  tabs: readonly WorkbenchTab[];
  activeTabId: string;
};

export type Axis = 'horizontal' | 'vertical';

export type WorkbenchSplit = {
  kind: 'split';
  id: string;
  /** Horizontal: first on the left; vertical: first above. */
  axis: Axis;
  /** The share of `first`. */
  ratio: number;
  first: LayoutNode;
  second: LayoutNode;
};

export type LayoutNode = WorkbenchPane | WorkbenchSplit;

export type WorkbenchView = {
  root: LayoutNode;
  activePaneId: string;
  /** Every AI terminal this view has held, open or closed, so that it can be opened again. */
  terminalConversations?: readonly WorkbenchTab[];
};

/** Everything the workbench remembers between two starts. Ids are unique over all views. */
export type WorkbenchLayout = {
  version: 1;
  selectedSite: string;
  leftWidth: number;
  rightWidth: number;
  leftOpen: boolean;
  rightOpen: boolean;
  views: Readonly<Record<string, WorkbenchView>>;
};

export const clamp = (value: number, least: number, most: number) =>
  Math.min(most, Math.max(least, value));

export const clampRatio = (ratio: number) => clamp(ratio, SPLIT_RATIO.least, SPLIT_RATIO.most);

export const clampColumn = (width: number) => clamp(width, COLUMN_WIDTH.least, COLUMN_WIDTH.most);
