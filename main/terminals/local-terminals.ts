/*
 * Keeps one `TerminalSession` per person, website and tab, and carries out the window's requests
 * on it. A tab has to be attached first, which authorizes the person and puts the session into the
 * map; only then can it be started, written to or resized. A start runs through `#startOnce` and
 * `#start`, which check after the spawn whether the terminal is still wanted. One timer asks again
 * for access while sessions exist, and a refusal ends all terminals of that website. `reset` has
 * to be called when the person leaves.
 */
import { join } from 'node:path';
import type {
  TerminalEvent,
  TerminalProgram,
  TerminalRequest,
  TerminalScope,
  TerminalSize,
  TerminalSnapshot,
} from '../../shared/bridge/index.ts';
import type { Session } from '../account/session/index.ts';
import { CloudRequestError } from '../base/errors/index.ts';
import { identityKey, type TerminalIdentity } from './identity.ts';
import { type TerminalProcess, TerminalSession } from './session.ts';

export interface TerminalStart {
  /** Whose terminal it is. */
  person: Session;
  scope: TerminalIdentity;
  program: TerminalProgram;
  size: TerminalSize;
  resume: boolean;
  /**
   * The id under which Claude Code begins its conversation or, with `resume`, finds it again.
   */
  claudeSession: string | null;
  /** Fires when the terminal is done with the program, whether it runs already or not. */
  signal: AbortSignal;
}

interface LocalTerminalsOptions {
  session: () => Session | undefined;
  /** False while an AI account is being changed. */
  canStart(): boolean;
  /** Where each terminal's output is kept. */
  directory: string;
  /** Fails when the person may not use the website's terminals. */
  authorize(person: Session, scope: TerminalScope): Promise<unknown>;
  spawn(start: TerminalStart): Promise<TerminalProcess>;
  event(event: TerminalEvent): void;
}

const ACCESS_CHECK = 60_000;
const ACCOUNT_CHANGED = 'The signed-in account changed. Reopen the terminal.';
const CLOSED = 'This terminal was closed.';

/** Whether the cloud says that the person has no access, and not merely that it cannot answer. */
export const isAccessDenied = (error: unknown) =>
  error instanceof CloudRequestError && [401, 403, 404].includes(error.status);

function expectStillHere({ signal }: Session) {
  if (signal.aborted) throw new Error(ACCOUNT_CHANGED);
}

/** The terminals of the signed-in person. They live on while no window shows them. */
export class LocalTerminals {
  readonly #options: LocalTerminalsOptions;
  /**
   * By `identityKey`. A session without access stays in here, so that a later attach can admit it
   * again.
   */
  readonly #sessions = new Map<string, TerminalSession>();
  /**
   * The starts under way, by the same key. A second request for a tab waits for the one that is
   * here.
   */
  readonly #starts = new Map<string, Promise<TerminalSnapshot>>();
  #accessCheck: NodeJS.Timeout | undefined;
  #checkingAccess = false;

  constructor(options: LocalTerminalsOptions) {
    this.#options = options;
  }

  async handle(request: TerminalRequest): Promise<TerminalSnapshot | null> {
    const person = this.#options.session();
    if (!person) throw new Error('Sign in to open this website’s terminal.');
    const { orgId, siteId, tabId } = request;
    // The user comes from the session and not from the request, so a window can reach no one
    // else's terminals.
    const scope = { userId: person.userId, orgId, siteId, tabId };
    const key = identityKey(scope);
    const session = this.#sessions.get(key);

    switch (request.action) {
      case 'attach':
        await this.#authorize(person, scope);
        return this.#open(scope, key).snapshot();
      case 'start':
        await this.#authorize(person, scope);
        // The tab may have been closed or the person signed out during the authorization. The
        // session found before it counts only if it still has its place in the map.
        if (!session || this.#sessions.get(key) !== session)
          throw new Error('Reopen this terminal before starting a process.');
        this.#admit(session);
        return this.#startOnce(person, session, key, request);
      // Needs no authorization, so a tab can be closed after access was lost. Taking the session
      // out of the map also makes a start that is still under way fail.
      case 'close':
        // Also one that no view has opened since the app began.
        (session ?? this.#sessionOf(scope, key)).close(CLOSED);
        this.#sessions.delete(key);
        this.#starts.delete(key);
        return null;
    }
    // Input for a tab that is unknown or has lost its access is dropped without an error.
    if (!session?.authorized) return null;
    if (request.action === 'write') session.write(request.data);
    else if (request.action === 'resize') session.resize(request.size);
    else session.stop();
    return null;
  }

  /** True also while one is being started. */
  hasRunningProgram(): boolean {
    return this.#starts.size > 0 || [...this.#sessions.values()].some(({ running }) => running);
  }

  get runningPrograms(): number {
    return [...this.#sessions.values()].filter(({ running }) => running).length;
  }

  /** Ends every terminal, and whatever is under way for one: the person is leaving. */
  reset() {
    // Clearing the field as well lets `#admit` set up a new timer for the next person.
    clearInterval(this.#accessCheck);
    this.#accessCheck = undefined;
    for (const session of this.#sessions.values()) {
      session.stop(ACCOUNT_CHANGED);
      session.push({ type: 'access-lost' });
    }
    this.#sessions.clear();
    this.#starts.clear();
  }

  /**
   * Does not enter the session in the map, as closing a tab nobody has opened needs it just once.
   */
  #sessionOf(scope: TerminalIdentity, key: string): TerminalSession {
    const { directory, event } = this.#options;
    return new TerminalSession(scope, join(directory, `${key}.json`), (change) => event(change));
  }

  #open(scope: TerminalIdentity, key: string): TerminalSession {
    const session = this.#sessions.get(key) ?? this.#sessionOf(scope, key);
    this.#sessions.set(key, session);
    this.#admit(session);
    return session;
  }

  #admit(session: TerminalSession) {
    session.authorized = true;
    // The first admitted session sets up the timer and later ones find it there. `unref` keeps it
    // from holding the process open.
    this.#accessCheck ??= setInterval(() => void this.#checkAccess(), ACCESS_CHECK).unref();
  }

  /**
   * There is no `await` between looking for a pending start and entering the new one, so two
   * requests cannot both spawn a program. A tab whose program runs already just gets its snapshot.
   */
  #startOnce(
    person: Session,
    session: TerminalSession,
    key: string,
    request: Pick<TerminalStart, 'program' | 'size' | 'resume'>,
  ): Promise<TerminalSnapshot> | TerminalSnapshot {
    if (!this.#options.canStart()) throw new Error('Wait until the AI account change finishes.');
    if (session.running) return session.snapshot();
    const pending = this.#starts.get(key);
    if (pending) return pending;
    const start = this.#start(person, session, key, request).finally(() => {
      // After a close, the same tab may have begun another start under this key. Without the
      // comparison, the end of the old one would remove the new one's entry.
      if (this.#starts.get(key) === start) this.#starts.delete(key);
    });
    this.#starts.set(key, start);
    return start;
  }

  async #start(
    person: Session,
    session: TerminalSession,
    key: string,
    { program, size, resume }: Pick<TerminalStart, 'program' | 'size' | 'resume'>,
  ): Promise<TerminalSnapshot> {
    const { scope } = session;
    // Stands before `begin`, so a refused resume has not begun anything that would have to be
    // given up.
    const claudeSession = session.conversationFor(program, resume);
    const signal = session.begin();
    let process: TerminalProcess | undefined;
    try {
      process = await this.#options.spawn({
        person,
        scope,
        program,
        size,
        resume,
        claudeSession,
        signal,
      });
      // The spawn takes time, and it may hand over a process although the terminal was stopped,
      // the person left or the tab was closed meanwhile. Each of these has to throw here, before
      // `run` takes the process over.
      signal.throwIfAborted();
      expectStillHere(person);
      if (this.#sessions.get(key) !== session || !session.authorized) throw new Error(CLOSED);
    } catch (error) {
      session.giveUp(error);
      // There is no process when the spawn itself has failed.
      process?.kill();
      throw error;
    }
    session.run(process, program, claudeSession);
    return session.snapshot();
  }

  async #authorize(person: Session, scope: TerminalIdentity) {
    try {
      await this.#options.authorize(person, scope);
    } catch (error) {
      // A refusal for a person who has already left says nothing about access to the website, so
      // it revokes nothing.
      if (!person.signal.aborted && isAccessDenied(error)) this.#revoke(scope);
      throw error;
    }
    expectStillHere(person);
  }

  /** Ends all of a website's terminals, whichever of them has found out. */
  #revoke({ userId, orgId, siteId }: TerminalIdentity) {
    for (const session of this.#sessions.values()) {
      const { scope } = session;
      if (scope.userId !== userId || scope.orgId !== orgId || scope.siteId !== siteId) continue;
      session.authorized = false;
      session.stop(CLOSED);
      session.push({ type: 'access-lost' });
    }
  }

  async #checkAccess() {
    const person = this.#options.session();
    // A check that takes longer than a minute is not joined by a second one.
    if (!person || this.#checkingAccess) return;
    this.#checkingAccess = true;
    const websites = new Map<string, TerminalIdentity>();
    for (const { authorized, scope } of this.#sessions.values())
      if (authorized) websites.set(`${scope.orgId} ${scope.siteId}`, scope);
    // `#authorize` has dealt with a refusal before it throws. Other failures are passed over here,
    // and the next turn asks again.
    await Promise.allSettled([...websites.values()].map((scope) => this.#authorize(person, scope)));
    this.#checkingAccess = false;
  }
}
