import { answerLimit, BRIDGE_PROTOCOL } from '../shared/browser-bridge.ts';
import { ProviderTab } from './provider-tab.ts';
import { providers } from './providers/index.ts';
import { Refusal } from './refusal.ts';

export interface Request {
  version: number;
  id: string;
  scope: { runId: string };
  op: string;
  [field: string]: unknown;
}

/** An answer comes so long before the app would give up the whole connection. */
const AHEAD = 5000;

/** Answers the requests of one connection. Each run has a tab of its own; all of them end with the connection. */
export function createRuns() {
  const tabs = new Map<string, ProviderTab>();

  async function carryOut({ scope: { runId }, op, ...fields }: Request): Promise<unknown> {
    if (op === 'begin') {
      const provider = providers[String(fields.provider)];
      if (!provider) throw new Refusal();
      const tab = new ProviderTab(provider, fields);
      await tab.open();
      tabs.set(runId, tab);
      return;
    }
    const tab = tabs.get(runId);
    if (!tab) throw new Refusal();
    if (op === 'finish') {
      // The tab stays with the person, who may be reading it.
      tabs.delete(runId);
      return;
    }
    const operation = tab.provider.operations[op];
    if (!operation) throw new Refusal();
    return operation(tab, fields);
  }

  return async (request: Request) => {
    const { id, scope } = request;
    const reply = { version: BRIDGE_PROTOCOL, id, scope };
    try {
      const late = new Promise<never>((_, reject) =>
        setTimeout(reject, answerLimit(request.op) - AHEAD),
      );
      return { ...reply, ok: true, result: await Promise.race([carryOut(request), late]) };
    } catch (error) {
      // A page that is loading, that the person has closed, or on which they sign in elsewhere, may be back soon.
      return { ...reply, ok: false, retryable: !(error instanceof Refusal) };
    }
  };
}
