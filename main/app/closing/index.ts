import { type BrowserWindow, dialog } from 'electron';
import { type Locale, translate } from '../../../shared/texts/index.ts';
import type { RegisteredRun } from '../../base/state.ts';
import { asksBeforeClosing } from './running-work.ts';

interface CloseQuestionOptions {
  runs: ReadonlyMap<string, RegisteredRun>;
  pollingRuns: ReadonlySet<string>;
  /** What replies have left running, by the number of their conversations. */
  backgroundWork: () => number;
  endBackgroundWork: () => void;
  locale: () => Locale;
}

export type CloseQuestion = ReturnType<typeof createCloseQuestion>;

/** Closing the window stops whatever runs, so the person is asked first. */
export const createCloseQuestion =
  ({ runs, pollingRuns, backgroundWork, endBackgroundWork, locale }: CloseQuestionOptions) =>
  (window: BrowserWindow, event: { preventDefault(): void }) => {
    if (!asksBeforeClosing(runs.keys(), pollingRuns, backgroundWork())) return;
    event.preventDefault();
    const text = (key: 'closeActivity' | 'keepOpen' | 'stopAndClose') =>
      translate(locale(), `native.${key}`);
    void dialog
      .showMessageBox(window, {
        type: 'question',
        message: text('closeActivity'),
        buttons: [text('keepOpen'), text('stopAndClose')],
        defaultId: 0,
        cancelId: 0,
      })
      .then(({ response }) => {
        if (response !== 1) return;
        for (const run of runs.values()) run.cancel();
        endBackgroundWork();
        if (!window.isDestroyed()) window.destroy();
      });
  };
