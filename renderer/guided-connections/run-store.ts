import type { ConnectorInput, HostingConnectorState } from '../../shared/bridge/index.ts';
import { cloudErrorMessage } from '../../shared/errors/index.ts';
import { parsedJson } from '../../shared/parsed.ts';
import { t } from '../language/index.ts';

interface Runs {
  /** By workspace and hosting, joined by a colon, in the order in which they have arrived. */
  states: ReadonlyMap<string, HostingConnectorState>;
  /** The runs whose failure the person has read. */
  dismissed: ReadonlySet<string>;
  /** The runs after which the hosting was connected in another way, or refuses what they have connected. */
  overtaken: ReadonlySet<string>;
  /** The runs whose choice of this moment the person has made, at whichever place that shows it. */
  chosen: ReadonlySet<string>;
}

const keyOf = ({ orgId, hostingId }: { orgId: string; hostingId: string }) =>
  `${orgId}:${hostingId}`;

/** The app knows its last runs until it ends, so what has come of them outlasts a reload as well. */
const STORAGE_KEY = 'trellane.endedConnections';

function readEnded(): Pick<Runs, 'dismissed' | 'overtaken'> {
  const { dismissed = [], overtaken = [] } = Object(
    parsedJson(globalThis.sessionStorage?.getItem(STORAGE_KEY) ?? ''),
  );
  return { dismissed: new Set(dismissed), overtaken: new Set(overtaken) };
}

/** What the window knows of guided connections. Newer states of a hosting take the place of older ones. */
export class RunStore {
  private runs: Runs = { states: new Map(), chosen: new Set(), ...readEnded() };
  /** When the service had last got in, as it was known once a run had ended. */
  private successes = new Map<string, string>();
  private listeners = new Set<() => void>();

  getState = () => this.runs;

  subscribe = (listener: () => void) => {
    this.listeners.add(listener);
    return () => {
      this.listeners.delete(listener);
    };
  };

  accept(state: HostingConnectorState) {
    const states = new Map(this.runs.states);
    states.delete(keyOf(state));
    const chosen = new Set(this.runs.chosen);
    if (!state.choices?.length) chosen.delete(state.runId);
    this.change({ states: states.set(keyOf(state), state), chosen });
  }

  dismiss(runId: string) {
    this.end({ dismissed: new Set(this.runs.dismissed).add(runId) });
  }

  /**
   * Hears when the service has last got in where a run has ended. A later time ends what is told of a failure, and
   * one that counts no more what is told of a connection.
   */
  observe({ runId, status }: Pick<HostingConnectorState, 'runId' | 'status'>, success: string) {
    const isConnected = status === 'complete';
    const known = this.successes.get(runId);
    if (known === undefined || (isConnected && success > known)) this.successes.set(runId, success);
    else if (success !== known && !this.runs.overtaken.has(runId))
      this.end({ overtaken: new Set(this.runs.overtaken).add(runId) });
  }

  private end(changes: Partial<Runs>) {
    this.change(changes);
    const { dismissed, overtaken } = this.runs;
    const ended = { dismissed: [...dismissed], overtaken: [...overtaken] };
    sessionStorage.setItem(STORAGE_KEY, JSON.stringify(ended));
  }

  /** Answers what the run asks. What is pressed after that does nothing before the next question, unless the answer was refused. */
  async choose(runId: string, domain: string) {
    if (this.runs.chosen.has(runId)) return;
    this.change({ chosen: new Set(this.runs.chosen).add(runId) });
    try {
      await window.trellane?.hostingConnector({ action: 'select', runId, domain });
    } catch (failure) {
      const chosen = new Set(this.runs.chosen);
      chosen.delete(runId);
      this.change({ chosen });
      throw failure;
    }
  }

  /** Asks for the last state of each hosting, until the returned function is called. */
  readAgain(orgId: string, hostingIds: readonly string[]) {
    let isWanted = true;
    for (const hostingId of hostingIds) {
      const known = this.runs.states.get(keyOf({ orgId, hostingId }));
      window.trellane?.hostingConnector({ action: 'status', orgId, hostingId }).then(
        (answer) => {
          // What was told meanwhile is newer.
          const isLatest = this.runs.states.get(keyOf({ orgId, hostingId })) === known;
          if (isWanted && isLatest && answer && 'runId' in answer) this.accept(answer);
        },
        () => {},
      );
    }
    return () => {
      isWanted = false;
    };
  }

  /** Shows the run at once. One that cannot be started has failed, and says why. */
  async start(input: ConnectorInput) {
    const bridge = window.trellane;
    if (!bridge) return;
    const { runId, orgId, hostingId, targetDomain } = input;
    const first: HostingConnectorState = {
      runId,
      orgId,
      hostingId,
      targetDomain,
      purpose: targetDomain ? 'website' : 'hosting',
      status: 'running',
      step: 0,
      completed: [],
      message: t('websites.hostingrunsStartingConnection'),
    };
    this.accept(first);
    try {
      await bridge.hostingConnector({ action: 'start', input });
    } catch (failure) {
      const message = cloudErrorMessage(failure, 'Could not start the connection. Try again.');
      this.accept({ ...first, status: 'failed', message });
    }
  }

  private change(changes: Partial<Runs>) {
    this.runs = { ...this.runs, ...changes };
    for (const listener of this.listeners) listener();
  }
}
