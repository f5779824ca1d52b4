import { leaveNewConversation } from '../chat/index.tsx';
import { t } from '../language/index.ts';
import { forgetDestination } from './agent/index.tsx';
import { closeTab, GENERAL, type WorkbenchTab } from './layout/index.ts';
import { focusActiveTab } from './tab-focus.ts';
import type { WorkbenchStore } from './workbench-store.ts';

/** What the dialog asks; it keeps its words while it goes away. */
export type Question = { tab: WorkbenchTab; state: 'asking' | 'stopping' | 'answered' };

/** Closes tabs; what runs in a tab is stopped first, after a question. */
export class Closing {
  private readonly workbench: WorkbenchStore;
  /** The tab that goes as soon as its response has ended. */
  private waiting: WorkbenchTab | undefined;

  constructor(workbench: WorkbenchStore) {
    this.workbench = workbench;
  }

  request(tab: WorkbenchTab) {
    const isWebsiteTerminal = tab.kind === 'terminal' && tab.siteId !== GENERAL;
    if (isWebsiteTerminal || this.isRunning(tab)) this.ask({ tab, state: 'asking' });
    else this.remove(tab);
  }

  keep = () => {
    const { question } = this.workbench.getState();
    this.ask(question && { ...question, state: 'answered' });
  };

  stop = () => {
    const { question } = this.workbench.getState();
    if (!question) return;
    const { tab } = question;
    if (tab.kind === 'terminal') return void this.stopTerminal(tab);
    if (!this.isRunning(tab)) return this.finish(tab);
    this.waiting = tab;
    this.ask({ tab, state: 'stopping' });
    this.workbench.running.cancel(tab.id);
  };

  /** A tab's response has ended. */
  ended(tabId: string) {
    if (this.waiting?.id === tabId) this.finish(this.waiting);
  }

  private isRunning({ id }: WorkbenchTab) {
    return this.workbench.getState().runningTabs.has(id);
  }

  private ask(question: Question | undefined) {
    this.workbench.change({ question });
  }

  private async stopTerminal(tab: WorkbenchTab) {
    const { orgId } = this.workbench.around;
    this.ask({ tab, state: 'stopping' });
    try {
      await window.trellane?.terminal({
        action: 'close',
        orgId,
        siteId: tab.siteId,
        tabId: tab.id,
      });
      this.finish(tab);
    } catch {
      this.keep();
      this.workbench.say(t('common.WorkbenchCouldNotCloseThisTerminalTry'));
    }
  }

  private finish(tab: WorkbenchTab) {
    this.waiting = undefined;
    this.keep();
    this.remove(tab);
  }

  /** The website's next new conversation takes up what was written in one that goes without having begun. */
  leaveWords(tab: WorkbenchTab) {
    if (tab.kind !== 'chat' || tab.chatId) return;
    const { userId, orgId, data } = this.workbench.around;
    const siteId = data.sites.find(({ id }) => id === tab.siteId)?.id;
    leaveNewConversation({ personId: userId, orgId, siteId, tabId: tab.id });
  }

  private remove(tab: WorkbenchTab) {
    forgetDestination(this.workbench.around.userId);
    this.leaveWords(tab);
    this.workbench.changeSite(tab.siteId, (view) => closeTab(view, tab.id, tab.siteId));
    this.workbench.focusAfterChange(focusActiveTab);
  }
}
