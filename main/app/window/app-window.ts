import type { AppState } from '../../base/state.ts';
import { createMainWindow, type MainWindowOptions } from './main-window.ts';

interface AppWindowOptions
  extends Omit<MainWindowOptions, 'developerProfile' | 'onCreated' | 'onClosed'> {
  state: Pick<AppState, 'window' | 'steppingAside'>;
  developerProfile: () => boolean;
}

/** The app's one window: opened by the start, and again whenever somebody asks for the app without it. */
export function createAppWindow({ state, developerProfile, ...options }: AppWindowOptions) {
  /** Start-up opens the first window itself, however early a link or a second start asks for one. */
  let started = false;
  let tellOpened = () => {};
  const opened = new Promise<void>((resolve) => {
    tellOpened = resolve;
  });

  const open = () =>
    createMainWindow({
      ...options,
      developerProfile: developerProfile(),
      onCreated(window) {
        state.window = window;
      },
      onClosed(window) {
        if (state.window === window) state.window = undefined;
      },
    });

  return {
    /** Settles when the start has opened the first window. */
    opened,

    async start() {
      started = true;
      await open();
      tellOpened();
    },

    show() {
      if (state.steppingAside || !started) return;
      const { window } = state;
      if (!window || window.isDestroyed()) {
        void open().catch(() => {});
        return;
      }
      if (window.isMinimized()) window.restore();
      window.show();
      window.focus();
    },
  };
}
