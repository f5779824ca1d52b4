import { randomUUID } from 'node:crypto';
import type { JsonObject } from '../../../../shared/parsed.ts';
import type {
  AskedPermission,
  ProviderAnswer,
  ProviderRequest,
} from '../../../../shared/runs/index.ts';

/** How a run lets its AI tool ask the person. */
export interface InteractionOptions {
  signal: AbortSignal;
  /** Shows a request in the window; null withdraws every open request of the run. */
  send(request: ProviderRequest | null): void;
  /** Called when the person allows something for the rest of the tool's session. */
  retainPermissionScope?(): void;
  /** What the person has allowed the work before. That is not asked again. */
  allowed?: {
    /** Whether it covers this, which is done next. */
    holds(permission: AskedPermission): Promise<boolean>;
    keep(permission: AskedPermission): Promise<void>;
  };
  /** Whether the work may change a file without asking, as one of its own copy. */
  mayWrite?: ((path: string) => boolean) | undefined;
}

type WithoutId<Request> = Request extends unknown ? Omit<Request, 'id'> : never;
type Question = WithoutId<ProviderRequest>;
export type Ask = (question: Question, options: InteractionOptions) => Promise<ProviderAnswer>;

/** Where the answers to permission requests are kept for later runs. */
export interface PermissionSettings {
  autoPermissions(): boolean;
  saveDeviceSettings(update: { autoPermissions: true }): Promise<unknown>;
}

export interface ToolRequest {
  ask: Ask;
  settings: PermissionSettings;
  params: JsonObject;
  options: InteractionOptions;
}
/** How each request of an AI tool is answered, in the form that the tool expects, by its method. */
export type ToolRequests = Readonly<Record<string, (request: ToolRequest) => unknown>>;

/** A request that the app does not know; the AI tool is told so. */
export class UnsupportedProviderRequest extends Error {
  readonly method: string;

  constructor(method: string) {
    super(`Trellane cannot answer the provider request "${method}" yet.`);
    this.method = method;
  }
}

/** The requests that wait for the person, in memory only. They wait until an answer or the run's end. */
export function createOpenRequests() {
  const open = new Map<string, (answer: ProviderAnswer) => void>();

  const ask: Ask = async (question, { signal, send }) => {
    signal.throwIfAborted();
    const id = randomUUID();
    let withdraw = () => {};
    try {
      const answer = await new Promise<ProviderAnswer>((resolve, reject) => {
        open.set(id, resolve);
        withdraw = () => {
          open.delete(id);
          send(null);
          reject(new Error('Provider request canceled.'));
        };
        signal.addEventListener('abort', withdraw, { once: true });
        send({ ...question, id });
      });
      signal.throwIfAborted();
      return answer;
    } finally {
      signal.removeEventListener('abort', withdraw);
      open.delete(id);
    }
  };

  return {
    ask,
    /** Whether a request still waits, so that it can be shown again to a window that comes back. */
    providerRequestWaits: (id: string) => open.has(id),
    /** The first answer counts; there is nothing to answer afterwards. */
    answerProviderRequest(answer: ProviderAnswer) {
      const resolve = open.get(answer.id);
      if (!resolve) throw new Error('This provider request is no longer active.');
      open.delete(answer.id);
      resolve(answer);
    },
  };
}
