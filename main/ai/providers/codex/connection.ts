import { isObject, type JsonObject } from '../../../../shared/parsed.ts';
import { jsonLineReader } from '../lines.ts';
import { type ProcessLaunch, startProcess, type ToolProcess } from '../process.ts';
import { UnsupportedProviderRequest } from '../questions/index.ts';

const ENDS = {
  start: 'Codex could not be started.',
  exit: 'Codex stopped before completing this request.',
  input: 'Codex could not accept this request.',
} as const;
export const REQUEST_FAILED =
  'Codex could not complete this request. Check your account in Codex and try again.';
const CLIENT = { name: 'brightfen_trellane', title: 'Trellane by Brightfen', version: '0.1.1' };
const REFUSED = -32601;
const FAILED = -32603;
const FAILED_TOOL_CALL = {
  success: false,
  contentItems: [{ type: 'inputText', text: 'The admitted project tool could not complete.' }],
};

interface PendingRequest {
  resolve(result: unknown): void;
  reject(error: Error): void;
  timer: NodeJS.Timeout;
}

/** One Codex process, and the JSON lines that go to and fro: requests, answers and notifications. */
export class CodexConnection {
  /** Who uses the connection sets these, and may change them at any time. */
  onNotification: ((method: string, params: JsonObject) => void) | undefined;
  /** The process is of no use any more. Not called after `close`. */
  onFailure: ((message: string) => void) | undefined;
  onToolCall: ((params: JsonObject) => Promise<unknown>) | undefined;
  /** Answers every other request of Codex. Without it they are refused. */
  onRequest: ((method: string, params: unknown) => Promise<unknown>) | undefined;
  readonly #process: ToolProcess;
  readonly #pending = new Map<number, PendingRequest>();
  #lastId = 0;
  #closed = false;

  constructor(launch: ProcessLaunch) {
    this.#process = startProcess(launch, {
      onOutput: jsonLineReader((message) => this.#read(message)),
      onEnd: ({ cause }) => this.fail(ENDS[cause]),
    });
  }

  /** The handshake that comes before everything else. */
  async initialize() {
    await this.request('initialize', {
      clientInfo: CLIENT,
      capabilities: { experimentalApi: true },
    });
    this.write({ method: 'initialized', params: {} });
  }

  request(method: string, params: unknown, timeout = 20_000): Promise<unknown> {
    if (this.#closed) return Promise.reject(new Error('Codex is no longer connected.'));
    this.#lastId += 1;
    const id = this.#lastId;
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.#pending.delete(id);
        reject(new Error('Codex took too long to respond. Try again.'));
      }, timeout);
      this.#pending.set(id, { resolve, reject, timer });
      this.write({ id, method, params });
    });
  }

  /** Does nothing once the connection is closed. */
  write(message: JsonObject) {
    if (!this.#closed) this.#process.write(`${JSON.stringify(message)}\n`);
  }

  takesInput = () => this.#process.takesInput();

  fail(message: string) {
    if (this.#closed) return;
    this.onFailure?.(message);
    this.close();
  }

  /** Ends the process. Called again: does nothing. */
  close() {
    if (this.#closed) return;
    this.#closed = true;
    for (const { reject, timer } of this.#pending.values()) {
      clearTimeout(timer);
      reject(new Error('The Codex connection closed.'));
    }
    this.#pending.clear();
    this.#process.stop();
  }

  #read({ id, method, params, result, error }: JsonObject) {
    if (typeof method !== 'string') this.#settle(Number(id), result, error);
    else if (id !== undefined) void this.#answer(id, method, params);
    else this.onNotification?.(method, isObject(params) ? params : {});
  }

  /** An answer that comes too late finds nobody waiting. Codex's own words about an error stay here. */
  #settle(id: number, result: unknown, error: unknown) {
    const request = this.#pending.get(id);
    if (!request) return;
    this.#pending.delete(id);
    clearTimeout(request.timer);
    if (error === undefined) request.resolve(result);
    else request.reject(new Error(REQUEST_FAILED));
  }

  async #answer(id: unknown, method: string, params: unknown) {
    const { onToolCall, onRequest } = this;
    if (method === 'item/tool/call' && onToolCall) {
      const call = async () => onToolCall(isObject(params) ? params : {});
      return this.write({ id, result: await call().catch(() => FAILED_TOOL_CALL) });
    }
    if (!onRequest) {
      const message = `Trellane cannot answer the provider request "${method}" in this run.`;
      return this.write({ id, error: { code: REFUSED, message } });
    }
    try {
      this.write({ id, result: await onRequest(method, params) });
    } catch (error) {
      const code = error instanceof UnsupportedProviderRequest ? REFUSED : FAILED;
      const message = error instanceof Error ? error.message : 'Provider request unavailable.';
      this.write({ id, error: { code, message } });
    }
  }
}
