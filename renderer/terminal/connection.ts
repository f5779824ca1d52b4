import {
  maxInput,
  type TerminalEvent,
  type TerminalProgram,
  type TerminalRequest,
  type TerminalScope,
  type TerminalSnapshot,
  type TerminalState,
  type TrellaneBridge,
} from '../../shared/bridge/index.ts';
import { cloudErrorMessage } from '../../shared/errors/index.ts';
import { t } from '../language/index.ts';
import type { Emulator } from './emulator.ts';

/** What stands around the terminal's own text. */
export interface TerminalDisplay {
  /** Nothing before the terminal has answered, and after its access was lost. */
  state: TerminalState | undefined;
  error: string;
  denied: boolean;
  working: boolean;
}

export const openingDisplay: TerminalDisplay = {
  state: undefined,
  error: '',
  denied: false,
  working: true,
};

type WithoutScope<Request> = Request extends unknown ? Omit<Request, keyof TerminalScope> : never;

interface ConnectionOptions {
  bridge: Pick<TrellaneBridge, 'terminal' | 'onTerminalEvent'>;
  scope: TerminalScope;
  /** Starts by itself in a tab in which nothing ever ran. */
  initialProgram: TerminalProgram;
  emulator: Emulator;
  show: (change: Partial<TerminalDisplay>) => void;
}

export type TerminalConnection = ReturnType<typeof connectTerminal>;

/** Joins an emulator with its terminal in the main process, which goes on when the view is closed. */
export function connectTerminal(options: ConnectionOptions) {
  const { bridge, scope, initialProgram, emulator } = options;
  let closed = false;
  /** The kept output is drawn; events that came before it wait. */
  let ready = false;
  let allowed = true;
  let running = false;
  let wasVisible = false;
  let sequence = 0;
  let early: TerminalEvent[] = [];

  const show: ConnectionOptions['show'] = (change) => {
    if (!closed) options.show(change);
  };

  /** A failed request is told to the person and answers nothing. */
  const ask = (request: WithoutScope<TerminalRequest>): Promise<TerminalSnapshot | null> =>
    bridge.terminal({ ...scope, ...request }).catch((error) => {
      show({ error: cloudErrorMessage(error) });
      return null;
    });

  function showState(state: TerminalState) {
    running = state.running;
    emulator.enableInput(running);
    show({ state });
  }

  function apply(event: TerminalEvent) {
    if (event.sequence <= sequence) return;
    sequence = event.sequence;
    if (!allowed) return;
    switch (event.type) {
      case 'output':
        return emulator.write(event.data);
      case 'state':
        return showState(event.state);
      case 'access-lost':
        allowed = false;
        running = false;
        emulator.enableInput(false);
        emulator.clear();
        show({
          state: undefined,
          denied: true,
          error: t('common.TerminalSurfaceWebsiteAccessChangedReopenTheTerminal'),
        });
    }
  }

  async function attach() {
    const snapshot = await ask({ action: 'attach' });
    if (closed) return;
    if (snapshot) emulator.write(snapshot.output, () => begin(snapshot));
    else show({ working: false });
  }

  function begin({ output: _, sequence: latest, ...state }: TerminalSnapshot) {
    if (closed) return;
    ready = true;
    sequence = latest;
    showState(state);
    for (const event of early) apply(event);
    early = [];
    const isFresh = allowed && state.program === null && !state.historyError;
    if (isFresh) return void start(initialProgram);
    show({ working: false });
    if (!running) return;
    void ask({ action: 'resize', size: emulator.size() });
    if (emulator.isVisible()) emulator.focus();
  }

  async function start(program: TerminalProgram, resume = false) {
    show({ working: true, error: '' });
    if (emulator.isVisible()) {
      emulator.fit();
      emulator.focus();
    }
    await ask({ action: 'start', program, size: emulator.size(), resume });
    show({ working: false });
  }

  const unsubscribe = bridge.onTerminalEvent((event) => {
    const { orgId, siteId, tabId } = event;
    if (orgId !== scope.orgId || siteId !== scope.siteId || tabId !== scope.tabId) return;
    if (ready) apply(event);
    else early.push(event);
  });
  emulator.onInput((text) => {
    if (!ready || !running) return;
    for (const data of slices(text)) void ask({ action: 'write', data });
  });
  void attach();

  return {
    start,
    stop: () => void ask({ action: 'stop' }),

    /** The terminal's area has another size now, or is shown or hidden. */
    areaChanged() {
      const visible = emulator.isVisible();
      const appeared = visible && !wasVisible;
      wasVisible = visible;
      if (!visible) return;
      if (appeared && ready && allowed) emulator.focus();
      const before = emulator.size();
      emulator.fit();
      const size = emulator.size();
      if (ready && (size.cols !== before.cols || size.rows !== before.rows))
        void ask({ action: 'resize', size });
    },

    close() {
      closed = true;
      unsubscribe();
      emulator.close();
    },
  };
}

/** Pieces as long as one request carries; none ends between the halves of a character. */
function* slices(text: string) {
  for (let from = 0; from < text.length; ) {
    let to = from + maxInput;
    if (to < text.length && /[\uD800-\uDBFF]/.test(text.charAt(to - 1))) to -= 1;
    yield text.slice(from, to);
    from = to;
  }
}
