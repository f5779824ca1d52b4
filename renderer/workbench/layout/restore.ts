import { relativeFile } from '../../../shared/file-names.ts';
import { isObject, type JsonObject } from '../../../shared/parsed.ts';
import { initialLayout, newTab, newView, terminalTitle } from './create.ts';
import { mergeTerminalConversations } from './layout.ts';
import {
  COLUMN_WIDTH,
  clampColumn,
  clampRatio,
  GENERAL,
  type LayoutNode,
  MAX_PANES,
  MAX_TABS,
  MAX_VIEWS,
  type TabKind,
  type TerminalProgram,
  type WorkbenchLayout,
  type WorkbenchPane,
  type WorkbenchTab,
  type WorkbenchView,
} from './records.ts';
import { panes, tabsOf } from './tree.ts';

const MAX_TEXT = 5_000_000;
const MAX_TERMINAL_CONVERSATIONS = 500;
const MAX_TITLE = 100;
const MAX_DEPTH = 3;

const tabKinds: readonly TabKind[] = ['chat', 'terminal', 'context', 'skill'];
const programs: readonly TerminalProgram[] = ['shell', 'claude-code', 'codex'];

/** What a stored layout may refer to. */
type Existing = {
  websites: ReadonlySet<string>;
  /** The view of every conversation: its website, or "general". */
  chats: ReadonlyMap<string, string>;
  skills: ReadonlySet<string>;
  /** Brings the unsent words of a conversation that is gone to a new tab. Answers whether there are any. */
  handWordsOn: (words: { from: string; to: string }) => boolean;
};

/**
 * Reads a stored layout. Tabs and views of what no longer exists are left out; a record that is broken
 * anywhere is given up whole, for the initial layout.
 */
export function restoreLayout(
  text: string | null | undefined,
  websites: Existing['websites'],
  chats: Existing['chats'],
  skills: Existing['skills'],
  handWordsOn: Existing['handWordsOn'] = () => false,
): WorkbenchLayout {
  if (!text || text.length > MAX_TEXT) return initialLayout();
  try {
    return readLayout(JSON.parse(text), { websites, chats, skills, handWordsOn });
  } catch {
    return initialLayout();
  }
}

function readLayout(value: unknown, existing: Existing): WorkbenchLayout {
  const stored = fields(value);
  if (stored.version !== 1) throw new Error('Another version.');
  const seen = new Set<string>();
  const views: Record<string, WorkbenchView> = {};
  for (const [key, view] of Object.entries(fields(stored.views)).slice(0, MAX_VIEWS))
    if (key === GENERAL || existing.websites.has(key))
      views[key] = readView(fields(view), { key, existing, seen });
  views[GENERAL] ??= newView(GENERAL);
  const selected = stored.selectedSite;
  return {
    version: 1,
    selectedSite:
      typeof selected === 'string' && Object.hasOwn(views, selected) ? selected : GENERAL,
    leftWidth: isNumber(stored.leftWidth) ? clampColumn(stored.leftWidth) : COLUMN_WIDTH.left,
    rightWidth: isNumber(stored.rightWidth) ? clampColumn(stored.rightWidth) : COLUMN_WIDTH.right,
    leftOpen: stored.leftOpen !== false,
    rightOpen: stored.rightOpen !== false,
    views,
  };
}

/** The view being read, and the ids that the whole record has used so far. */
type ViewReading = { key: string; existing: Existing; seen: Set<string> };

function readView(stored: JsonObject, place: ViewReading): WorkbenchView {
  const root = readNode(stored.root, place, 0);
  const all = panes(root);
  if (all.length > MAX_PANES) throw new Error('Too many panes.');
  const active = all.find((pane) => pane.id === stored.activePaneId) ?? all[0];
  const view = { root, activePaneId: active?.id ?? root.id };
  const terminals = Array.isArray(stored.terminalConversations) ? stored.terminalConversations : [];
  return {
    ...view,
    terminalConversations: mergeTerminalConversations(
      terminals
        .slice(-MAX_TERMINAL_CONVERSATIONS)
        .flatMap((terminal) => readTerminalConversation(terminal, place.key)),
      tabsOf(view),
    ),
  };
}

function readNode(value: unknown, place: ViewReading, depth: number): LayoutNode {
  const stored = fields(value);
  const id = newId(stored.id, place.seen);
  if (depth > MAX_DEPTH) throw new Error('Too deep.');
  const { kind, axis, ratio } = stored;
  if (kind === 'split' && (axis === 'horizontal' || axis === 'vertical') && isNumber(ratio))
    return {
      kind,
      id,
      axis,
      ratio: clampRatio(ratio),
      first: readNode(stored.first, place, depth + 1),
      second: readNode(stored.second, place, depth + 1),
    };
  if (kind !== 'pane') throw new Error('Neither pane nor split.');
  return readPane(id, stored, place);
}

function readPane(id: string, stored: JsonObject, place: ViewReading): WorkbenchPane {
  if (!Array.isArray(stored.tabs) || stored.tabs.length > MAX_TABS) throw new Error('No tabs.');
  const read = stored.tabs.map((tab) => ({
    was: fields(tab).id,
    tabs: readTab(fields(tab), place),
  }));
  const kept = read.flatMap(({ tabs }) => tabs);
  const first = kept[0] ?? newTab(place.key);
  const [active = first] = read.find(({ was }) => was === stored.activeTabId)?.tabs ?? [];
  return { kind: 'pane', id, tabs: kept.length ? kept : [first], activeTabId: active.id };
}

/** The tab, or none when what it shows is gone. */
function readTab(stored: JsonObject, { key, existing, seen }: ViewReading): WorkbenchTab[] {
  const id = newId(stored.id, seen);
  const kind = tabKinds.find((known) => known === stored.kind);
  if (!kind || stored.siteId !== key) throw new Error('Not a tab of this view.');
  const { skillId, documentPath, startedAt } = stored;
  // Its conversation has the tab's own id, and may have been made without the window hearing of it.
  const isMade = kind === 'chat' && existing.chats.get(id) === key;
  const chatId = stored.chatId ?? (isMade ? id : undefined);
  if (isId(chatId) && !existing.chats.has(chatId)) {
    const next = newTab(key);
    return existing.handWordsOn({ from: chatId, to: next.id }) ? [next] : [];
  }
  if (chatId !== undefined && !(isId(chatId) && existing.chats.get(chatId) === key)) return [];
  if (kind === 'skill' && !(isId(skillId) && existing.skills.has(skillId))) return [];
  const program = programs.find((known) => known === stored.terminalProgram);
  const path = relativeFile.safeParse(documentPath);
  return [
    {
      id,
      siteId: key,
      kind,
      title: readTitle(stored.title, 'Conversation'),
      ...(isNumber(startedAt) && { startedAt }),
      ...(kind === 'terminal' && program && { terminalProgram: program }),
      ...(isId(chatId) && { chatId }),
      ...(isId(skillId) && { skillId }),
      ...(path.success && { documentPath: path.data }),
    },
  ];
}

function readTerminalConversation(value: unknown, key: string): WorkbenchTab[] {
  if (!isObject(value)) return [];
  const { id, siteId, kind, terminalProgram, startedAt, title } = value;
  if (!isId(id) || siteId !== key || kind !== 'terminal') return [];
  if (terminalProgram !== 'codex' && terminalProgram !== 'claude-code') return [];
  return [
    {
      id,
      siteId: key,
      kind,
      title: readTitle(title, terminalTitle(terminalProgram)),
      terminalProgram,
      ...(isNumber(startedAt) && { startedAt }),
    },
  ];
}

function fields(value: unknown): JsonObject {
  if (!isObject(value)) throw new Error('Not an object.');
  return value;
}

function newId(value: unknown, seen: Set<string>): string {
  if (!isId(value) || seen.has(value)) throw new Error('Not a new id.');
  seen.add(value);
  return value;
}

const isId = (value: unknown): value is string =>
  typeof value === 'string' && /^[\w-]{1,100}$/.test(value);

const isNumber = (value: unknown): value is number => Number.isFinite(value);

const readTitle = (value: unknown, otherwise: string) =>
  typeof value === 'string' ? value.slice(0, MAX_TITLE) : otherwise;
