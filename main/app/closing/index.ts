import { app, type BrowserWindow, dialog, type MessageBoxOptions, powerMonitor } from 'electron';
import type { RunningHere } from '../../../shared/bridge/index.ts';
import { type Locale, runningHereTexts, translate } from '../../../shared/texts/index.ts';
import type { RegisteredRun } from '../../base/state.ts';

export { repliesAtWork } from './running-work.ts';

interface CloseQuestionOptions {
  runs: ReadonlyMap<string, RegisteredRun>;
  running: () => RunningHere;
  endBackgroundWork: () => void;
  /** Whether the app stays without a window, and its terminals with it. */
  staysOpen: boolean;
  locale: () => Locale;
  /** Whoever quits has been asked, and what still runs then was waited for long enough. */
  isQuitting: () => boolean;
}

export type CloseQuestion = ReturnType<typeof createCloseQuestion>;

/** Closing the window stops whatever runs, so the person is asked first. */
export function createCloseQuestion(options: CloseQuestionOptions) {
  const { runs, running, endBackgroundWork, staysOpen, locale, isQuitting } = options;
  const ask = createQuestion(locale);
  return (window: BrowserWindow, event: { preventDefault(): void }) => {
    if (isQuitting()) return;
    const { replies, ...others } = running();
    const stop = () => {
      for (const run of runs.values()) run.cancel();
      endBackgroundWork();
      if (!window.isDestroyed()) window.destroy();
    };
    ask(event, { replies, ...(!staysOpen && others) }, stop, window);
  };
}

interface QuitQuestionOptions {
  running: () => RunningHere;
  locale: () => Locale;
  /** Whether the person has decided already, or somebody else has. */
  isDecided: () => boolean;
}

/** The same where the person quits the app. Answers whether it has to stay until they have said so. */
export function createQuitQuestion({ running, locale, isDecided }: QuitQuestionOptions) {
  const ask = createQuestion(locale);
  let mayQuit = false;
  return (event: { preventDefault(): void }): boolean =>
    !mayQuit &&
    !isDecided() &&
    ask(event, running(), () => {
      mayQuit = true;
      app.quit();
    });
}

function createQuestion(locale: () => Locale) {
  const mayStop = createStopQuestion(locale);
  return (
    event: { preventDefault(): void },
    running: Partial<RunningHere>,
    stop: () => void,
    window?: BrowserWindow,
  ): boolean => {
    if (!runningHereTexts(locale(), running).length) return false;
    event.preventDefault();
    void mayStop(running, window).then((isAllowed) => isAllowed && stop());
    return true;
  };
}

/** Answers whether the person lets this end. Pressed again while it is open, it is not asked twice. */
export function createStopQuestion(locale: () => Locale) {
  let isOpen = false;
  return async (running: Partial<RunningHere>, window?: BrowserWindow): Promise<boolean> => {
    const text = (key: 'closeActivity' | 'keepOpen' | 'stopAndClose') =>
      translate(locale(), `native.${key}`);
    const work = runningHereTexts(locale(), running);
    if (!work.length) return true;
    if (isOpen) return false;
    isOpen = true;
    const question: MessageBoxOptions = {
      type: 'question',
      message: text('closeActivity'),
      detail: work.join('\n'),
      buttons: [text('keepOpen'), text('stopAndClose')],
      defaultId: 0,
      cancelId: 0,
    };
    try {
      const { response } = await (window
        ? dialog.showMessageBox(window, question)
        : dialog.showMessageBox(question));
      return response === 1;
    } finally {
      isOpen = false;
    }
  };
}

/** Tells whether the system ends the app: it shuts down or sends a signal, which no question may hold up. */
export function watchSystemEnd(): () => boolean {
  let ends = false;
  powerMonitor.on('shutdown', () => {
    ends = true;
  });
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const)
    process.prependListener(signal, () => {
      ends = true;
      app.quit();
    });
  return () => ends;
}
