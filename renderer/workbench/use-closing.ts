/*
 * Takes a tab from the wish to close it to its removal. A request either removes it at once or
 * raises a question. Stopping then closes a terminal through the bridge, or cancels a response and
 * waits until `ended` hears of that tab. Both ways meet in `finish`, which settles the question
 * before the tab goes.
 */
import { useRef, useState } from 'react';
import { t } from '../language/index.ts';
import { GENERAL, type WorkbenchTab } from './layout/index.ts';

type ClosingOptions = {
  orgId: string;
  isRunning: (tabId: string) => boolean;
  cancel: (tabId: string) => void;
  remove: (tab: WorkbenchTab) => void;
  onNotice: (notice: string) => void;
};

/** What the dialog asks; it keeps its words while it goes away. */
export type Question = { tab: WorkbenchTab; state: 'asking' | 'stopping' | 'answered' };

/** Closes tabs; what runs in a tab is stopped first, after a question. */
export function useClosing({ orgId, isRunning, cancel, remove, onNotice }: ClosingOptions) {
  const [question, setQuestion] = useState<Question>();
  /** The tab that goes as soon as its response has ended. */
  const waiting = useRef<WorkbenchTab>(undefined);

  const endQuestion = () => setQuestion((last) => last && { ...last, state: 'answered' });

  function finish(tab: WorkbenchTab) {
    waiting.current = undefined;
    endQuestion();
    remove(tab);
  }

  async function stopTerminal(tab: WorkbenchTab) {
    setQuestion({ tab, state: 'stopping' });
    try {
      await window.trellane?.terminal({
        action: 'close',
        orgId,
        siteId: tab.siteId,
        tabId: tab.id,
      });
      // Reached only once the close has resolved; after a rejection the tab stays and a notice
      // says so.
      finish(tab);
    } catch {
      endQuestion();
      onNotice(t('common.WorkbenchCouldNotCloseThisTerminalTry'));
    }
  }

  return {
    question,
    keep: endQuestion,
    request(tab: WorkbenchTab) {
      const isWebsiteTerminal = tab.kind === 'terminal' && tab.siteId !== GENERAL;
      // A website's terminal asks even when nothing is reported as running; one in General asks
      // only if `isRunning` says so.
      if (isWebsiteTerminal || isRunning(tab.id)) setQuestion({ tab, state: 'asking' });
      else remove(tab);
    },
    stop() {
      if (!question) return;
      const { tab } = question;
      if (tab.kind === 'terminal') return void stopTerminal(tab);
      if (!isRunning(tab.id)) return finish(tab);
      // Set before `cancel`: if the end is reported during that call, `ended` must already find
      // the tab here, or it would stay open.
      waiting.current = tab;
      setQuestion({ tab, state: 'stopping' });
      cancel(tab.id);
    },
    ended(tabId: string) {
      // A response that ends by itself matches no waiting tab, so its tab stays.
      if (waiting.current?.id === tabId) finish(waiting.current);
    },
  };
}
