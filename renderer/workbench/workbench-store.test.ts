// @vitest-environment jsdom
import { expect, test } from 'vitest';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { keepWords, keptName, keptWords } from '../window/index.ts';
import { selectSite, tabsOf, viewOf } from './layout/index.ts';
import { WorkbenchStore } from './workbench-store.ts';

test('words in a new conversation wait for the next one when so many websites were opened that its view goes', () => {
  const sites = Array.from({ length: 200 }, (_, number) => ({ id: `w${number}` }));
  const workbench = new WorkbenchStore({
    userId: 'ada',
    orgId: 'studio',
    data: { sites } as WorkspaceSnapshot,
    providers: [],
    selection: undefined,
    size: 'wide',
    goTo() {},
    setBusy() {},
  });
  const open = (siteId: string) => workbench.update((layout) => selectSite(layout, siteId));
  open('w0');
  const [tab] = tabsOf(viewOf(workbench.getState().layout, 'w0'));
  // Not awaited: the words have to be readable at once, since the moves below happen in the same
  // run.
  void keepWords(keptName('ada', `studio:${tab?.id}`), 'Half a thought');
  // The first round chooses w0 again; the 199 others then make it the website chosen longest ago.
  // When its view goes, `update` passes its tabs to `closing.leaveWords`.
  for (const { id } of sites) open(id);
  expect(workbench.getState().layout.views).not.toHaveProperty('w0');
  // The words have moved from the tab's own name to the one for w0's next conversation.
  expect(keptWords(keptName('ada', 'studio:next:w0'))).toBe('Half a thought');
});
