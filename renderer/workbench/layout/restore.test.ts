import { expect, test } from 'vitest';
import {
  GENERAL,
  initialLayout,
  panes,
  restoreLayout,
  selectSite,
  type WorkbenchView,
} from './index.ts';

const tab = (id: string, fields = {}) => ({ id, siteId: 'w1', kind: 'chat', title: id, ...fields });
const pane = (id: string, tabs: unknown[] = [tab(`${id}-tab`)], fields = {}) => ({
  kind: 'pane',
  id,
  tabs,
  activeTabId: '',
  ...fields,
});
const split = (id: string, first: unknown, second: unknown, fields = {}) => ({
  kind: 'split',
  id,
  axis: 'horizontal',
  ratio: 0.5,
  first,
  second,
  ...fields,
});
const record = (root: unknown, fields = {}, view = {}) => ({
  version: 1,
  selectedSite: 'w1',
  views: { w1: { root, activePaneId: 'p', ...view } },
  ...fields,
});
const restore = (value: unknown) =>
  restoreLayout(
    typeof value === 'string' ? value : JSON.stringify(value),
    new Set(['w1']),
    new Map([
      ['c1', 'w1'],
      ['c2', GENERAL],
    ]),
    new Set(['s1']),
  );
const tabsOf = (view: WorkbenchView | undefined) =>
  view ? panes(view.root).flatMap(({ tabs }) => tabs) : [];

const many = Array.from({ length: 33 }, (_, index) => tab(`t${index}`));

test.each([
  ['no text', ''],
  ['no JSON', '{'],
  ['a text that is too long', `${JSON.stringify(record(pane('p')))}${' '.repeat(5_000_000)}`],
  ['another version', record(pane('p'), { version: '1' })],
  ['no views', record(pane('p'), { views: undefined })],
  ['the same id twice', record(split('s', pane('p'), pane('q', [tab('p')])))],
  ['33 tabs', record(pane('p', many))],
  ['an unknown kind of tab', record(pane('p', [tab('t', { kind: 'film' })]))],
  ['a tab of another view', record(pane('p', [tab('t', { siteId: GENERAL })]))],
  ['a ratio that is a text', record(split('s', pane('p'), pane('q'), { ratio: '0.5' }))],
  [
    'five panes',
    record(
      split(
        's',
        split('s1', pane('a'), pane('b')),
        split('s2', pane('c'), split('s3', pane('d'), pane('e'))),
      ),
    ),
  ],
  [
    'a split inside three others',
    record(
      split(
        's',
        pane('a'),
        split('s1', pane('b'), split('s2', pane('c'), split('s3', pane('d'), pane('e')))),
      ),
    ),
  ],
])('gives up a record with %s', (_, value) => {
  const layout = restore(value);
  expect(Object.keys(layout.views)).toEqual([GENERAL]);
  expect(layout).toMatchObject({ selectedSite: GENERAL, leftWidth: 270, rightWidth: 300 });
});

test('leaves out what no longer exists, and selects what is left', () => {
  const layout = restore(
    record(
      split(
        's',
        pane('q', [tab('gone', { chatId: 'c9' }), tab('moved', { chatId: 'c2' })]),
        pane(
          'r',
          [
            tab('old-skill', { kind: 'skill', skillId: 's9' }),
            tab('skill', { kind: 'skill', skillId: 's1' }),
            tab('chat', { chatId: 'c1' }),
          ],
          { activeTabId: 'old-skill' },
        ),
      ),
    ),
  );
  const [first, second] = panes(layout.views.w1?.root ?? (pane('none', []) as never));
  expect(first?.tabs).toMatchObject([{ title: 'New conversation', siteId: 'w1' }]);
  expect(second?.tabs.map(({ id }) => id)).toEqual(['skill', 'chat']);
  expect(second?.activeTabId).toBe('skill');
  expect(layout.views.w1?.activePaneId).toBe('q');
});

test('a new conversation stands where words were left in one that is gone', () => {
  const left = ['c8'];
  const moved: { from: string; to: string }[] = [];
  const tabs = [
    tab('one', { chatId: 'c1' }),
    tab('a', { chatId: 'c8' }),
    tab('b', { chatId: 'c9' }),
  ];
  const { views } = restoreLayout(
    JSON.stringify(record(pane('p', tabs, { activeTabId: 'a' }))),
    new Set(['w1']),
    new Map([['c1', 'w1']]),
    new Set(),
    (words) => left.includes(words.from) && moved.push(words) > 0,
  );
  const [first, next, ...others] = tabsOf(views.w1);
  expect([first?.id, next?.chatId, others]).toEqual(['one', undefined, []]);
  expect(moved).toEqual([{ from: 'c8', to: next?.id }]);
  expect(views.w1?.root).toMatchObject({ activeTabId: next?.id });
});

test('a new tab shows the conversation that was made for it before the window ended', () => {
  const tabs = [tab('c1'), tab('new'), tab('c2')];
  const { views } = restore(record(pane('p', tabs)));
  expect(tabsOf(views.w1).map(({ chatId }) => chatId)).toEqual(['c1', undefined, undefined]);
});

test('a removed website takes its view along, however broken', () => {
  const layout = restore({ version: 1, selectedSite: 'w9', views: { w9: 'broken' } });
  expect(layout.selectedSite).toBe(GENERAL);
  expect(layout.views[GENERAL]).toBeDefined();
});

test('of more websites than it can remember, a layout keeps those chosen last', () => {
  const websites = Array.from({ length: 120 }, (_, index) => `w${index}`);
  const chosen = [...websites, 'w30', 'w119'].reduce(selectSite, initialLayout());
  const restored = restoreLayout(JSON.stringify(chosen), new Set(websites), new Map(), new Set());
  expect(restored.selectedSite).toBe('w119');
  expect(Object.keys(restored.views)).toEqual(Object.keys(chosen.views));
  expect(Object.keys(restored.views)).toEqual(expect.arrayContaining([GENERAL, 'w30']));
});

test('keeps every document path that can be opened', () => {
  const paths = ['README.md', 'Docs/Brand_voice (2).md', 'Огляд.md', '../secret', 'a//b'];
  const tabs = paths.map((documentPath, index) =>
    tab(`t${index}`, { kind: 'context', documentPath }),
  );
  expect(
    tabsOf(restore(record(pane('p', tabs))).views.w1).map((item) => item.documentPath),
  ).toEqual([...paths.slice(0, 3), undefined, undefined]);
});

test.each([
  [
    { leftWidth: 100, rightWidth: 900 },
    { leftWidth: 220, rightWidth: 500 },
  ],
  [
    { leftWidth: '300', leftOpen: 'false' },
    { leftWidth: 270, leftOpen: true },
  ],
  [{ rightOpen: false }, { rightOpen: false, rightWidth: 300 }],
])('the columns %j', (stored, expected) => {
  expect(restore(record(pane('p'), stored))).toMatchObject(expected);
});

test('a ratio is kept between a fifth and four fifths', () => {
  const root = split('s', split('s1', pane('a'), pane('b'), { ratio: 0.1 }), pane('c'), {
    ratio: 0.95,
  });
  expect(restore(record(root)).views.w1?.root).toMatchObject({ ratio: 0.8, first: { ratio: 0.2 } });
});

test('AI terminals are remembered: the last 500, and those in tabs', () => {
  const terminal = (id: string, terminalProgram = 'codex') =>
    tab(id, { kind: 'terminal', terminalProgram, title: undefined });
  const stored = [
    ...Array.from({ length: 500 }, (_, index) => terminal(`t${index}`)),
    terminal('sh', 'shell'),
  ];
  const view = restore(
    record(pane('p', [terminal('open', 'claude-code')]), {}, { terminalConversations: stored }),
  ).views.w1;
  const known = view?.terminalConversations ?? [];
  expect(known).toHaveLength(500);
  expect([known[0]?.id, known[0]?.title, known.at(-1)?.id]).toEqual(['t1', 'Codex', 'open']);
});
