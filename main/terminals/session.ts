import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import {
  maxOutput,
  type TerminalChange,
  type TerminalEvent,
  type TerminalProgram,
  type TerminalSize,
  type TerminalSnapshot,
  type TerminalState,
} from '../../shared/bridge/index.ts';
import { readHistory, writeHistory } from './history.ts';
import type { TerminalIdentity } from './identity.ts';

/** A program in a pseudo-terminal. */
export interface TerminalProcess {
  /** What the person should know before its first output. */
  notice?: string;
  write(data: string): void;
  resize(size: TerminalSize): void;
  kill(): void;
  listen(listeners: {
    onOutput: (data: string) => void;
    /** Called once, after the last output. */
    onExit: (exitCode: number) => void;
  }): void;
}

const SAVE_DELAY = 500;

/**
 * A program that was stopped could not tidy up: ends its full screen, its mouse and its other modes, so that
 * the next one begins on a plain new line.
 */
const FRESH_START = '\x1b[?47;1000;1006l\x1b[!p\r\n';

/** One tab's terminal: what it has shown, and the program that runs in it. */
export class TerminalSession {
  readonly scope: TerminalIdentity;
  /** Whether the person may use the terminal at the moment. */
  authorized = false;

  readonly #file: string;
  readonly #event: (event: TerminalEvent) => void;
  #sequence = 0;
  #output = '';
  #program: TerminalProgram | null = null;
  #exitCode: number | null = null;
  #claudeSession: string | null = null;
  #historyError = false;
  #process: TerminalProcess | undefined;
  #lifetime: AbortController | undefined;
  #pendingSave: NodeJS.Timeout | undefined;

  constructor(scope: TerminalIdentity, file: string, event: (event: TerminalEvent) => void) {
    this.scope = scope;
    this.#file = file;
    this.#event = event;
    try {
      const saved = readHistory(file);
      if (!saved) return;
      this.#program = saved.program;
      this.#output = saved.output;
      this.#exitCode = saved.exitCode;
      this.#claudeSession = saved.claudeSession;
    } catch {
      this.#historyError = true;
    }
  }

  get running() {
    return this.#process !== undefined;
  }

  snapshot(): TerminalSnapshot {
    return { ...this.#state(), output: this.#keptOutput(), sequence: this.#sequence };
  }

  /** The id of the conversation that Claude Code shall have; null for the other programs. */
  conversationFor(program: TerminalProgram, resume: boolean): string | null {
    if (resume && (program === 'shell' || program !== this.#program))
      throw new Error('There is no saved provider session for this terminal.');
    if (program !== 'claude-code') return null;
    if (!resume) return randomUUID();
    if (!this.#claudeSession)
      throw new Error('There is no saved Claude Code session for this terminal.');
    return this.#claudeSession;
  }

  /** The signal of the next program: it fires when the program ends or is stopped, also before it runs. */
  begin(): AbortSignal {
    this.#lifetime = new AbortController();
    return this.#lifetime.signal;
  }

  /** No program came of the start. */
  giveUp(reason: unknown) {
    this.#lifetime?.abort(reason);
    this.#lifetime = undefined;
  }

  run(process: TerminalProcess, program: TerminalProgram, claudeSession: string | null) {
    this.#process = process;
    this.#program = program;
    this.#exitCode = null;
    this.#claudeSession = claudeSession;
    if (this.#output) this.#say(FRESH_START);
    if (process.notice) this.#say(`${process.notice}\r\n`);
    process.listen({
      onOutput: (data) => {
        if (this.#process !== process) return;
        this.#say(data);
        this.#pendingSave ??= setTimeout(() => this.#save(), SAVE_DELAY);
      },
      onExit: (exitCode) => {
        if (this.#process !== process) return;
        this.giveUp(new Error('This terminal’s program has ended.'));
        this.#process = undefined;
        this.#exitCode = exitCode;
        this.#save();
        this.#pushState();
      },
    });
    this.#save();
    this.#pushState();
  }

  write(data: string) {
    this.#process?.write(data);
  }

  resize(size: TerminalSize) {
    this.#process?.resize(size);
  }

  /** Ends the program, or the start of one, which then fails with the reason. */
  stop(reason = 'This terminal was stopped.') {
    this.giveUp(new Error(reason));
    const process = this.#process;
    this.#process = undefined;
    this.#save();
    process?.kill();
    this.#pushState();
  }

  /** Ends it for good. A shell may have shown passwords, and nobody opens it again; an AI's talk is kept. */
  close(reason: string) {
    this.stop(reason);
    if (this.#program === 'shell') rmSync(this.#file, { force: true });
  }

  push(change: TerminalChange) {
    const { orgId, siteId, tabId } = this.scope;
    this.#sequence += 1;
    this.#event({ orgId, siteId, tabId, sequence: this.#sequence, ...change });
  }

  #say(data: string) {
    this.#output += data;
    // Every cut copies the text, so there is one for many pieces of output.
    if (this.#output.length > 2 * maxOutput) this.#output = this.#keptOutput();
    this.push({ type: 'output', data });
  }

  #pushState() {
    this.push({ type: 'state', state: this.#state() });
  }

  #state(): TerminalState {
    return {
      running: this.running,
      program: this.#program,
      exitCode: this.#exitCode,
      historyError: this.#historyError,
    };
  }

  #keptOutput() {
    return this.#output.slice(-maxOutput);
  }

  #save() {
    clearTimeout(this.#pendingSave);
    this.#pendingSave = undefined;
    const program = this.#program;
    if (program === null) return;
    const failedBefore = this.#historyError;
    try {
      writeHistory(this.#file, {
        program,
        output: this.#keptOutput(),
        exitCode: this.#exitCode,
        claudeSession: this.#claudeSession,
      });
      this.#historyError = false;
    } catch {
      this.#historyError = true;
    }
    if (this.#historyError !== failedBefore) this.#pushState();
  }
}
