/*
 * Lends out one prepared folder for each combination of person, organisation and website, counting
 * the terminals that hold it. The first to acquire starts the preparation, and later ones wait for
 * the same promise. A terminal's own signal ends its hold, while the workspace's separate lifetime
 * ends with the last hold and takes the SSH connection with it.
 */
import type { Session } from '../account/session/index.ts';
import { optionalContext } from '../base/optional-context/index.ts';
import { withTimeLimit } from '../base/time-limit/index.ts';
import { boundTo, type CloudCall } from '../cloud/call/index.ts';
import type { WaitingEdits } from '../context/save/index.ts';
import {
  loadWebsiteDocuments,
  terminalWebsite,
  type WorkingFolders,
} from '../context/working-folder/index.ts';
import type { WebsiteAccesses } from '../website-access/access/index.ts';
import type { TerminalIdentity } from './identity.ts';
import { attachSavedSsh } from './saved-ssh.ts';

export interface TerminalWorkspacesOptions {
  accesses: Pick<WebsiteAccesses, 'open'>;
  /** The folder that everything lies in that the AI tools work with. */
  base(): string;
  preparation: Pick<WorkingFolders, 'prepareWebsiteWorkspace'>;
  /** A program begins to work in the folder; what it has written is saved once the answer is called. */
  beginEdits: WaitingEdits['beginTerminal'];
}

interface SharedWorkspace {
  lifetime: AbortController;
  /**
   * Shared by all waiting holders, so a failed preparation rejects for each of them.
   */
  ready: Promise<string>;
  users: number;
}

/**
 * Bounds the laying out of the folder, in milliseconds; SSH is attached after it.
 */
const PREPARATION_LIMIT = 90_000;

/** One working folder, and one connection to the server, for all terminals of a website. */
export class TerminalWorkspaces {
  readonly #options: TerminalWorkspacesOptions;
  readonly #shared = new Map<string, SharedWorkspace>();

  constructor(options: TerminalWorkspacesOptions) {
    this.#options = options;
  }

  base() {
    return this.#options.base();
  }

  /** Answers the website's folder, and holds it until the signal fires. The last holder gives it back. */
  async acquire(person: Session, scope: TerminalIdentity, signal: AbortSignal): Promise<string> {
    // An already aborted signal fires no more, so a hold taken with it would never be released.
    signal.throwIfAborted();
    const key = keyOf(person, scope);
    // Nothing is awaited between this lookup and storing a new entry, so simultaneous calls cannot
    // prepare twice.
    const workspace = this.#shared.get(key) ?? this.#prepareAnew(person, scope, key);
    workspace.users += 1;
    const release = () => {
      signal.removeEventListener('abort', release);
      workspace.users -= 1;
      if (workspace.users > 0) return;
      // Removed before the lifetime ends, so that a later terminal cannot join a workspace that is
      // closing.
      this.#shared.delete(key);
      workspace.lifetime.abort(signal.reason);
    };
    signal.addEventListener('abort', release, { once: true });
    try {
      const folder = await workspace.ready;
      signal.throwIfAborted();
      const endEdits = await this.#options.beginEdits(scope);
      // The signal may have fired while the edits were beginning; a listener added now would miss
      // it.
      if (signal.aborted) endEdits();
      else signal.addEventListener('abort', endEdits, { once: true });
      signal.throwIfAborted();
      return folder;
    } catch (error) {
      // An abort has already run the release, and a second run would take away another terminal's
      // hold.
      if (!signal.aborted) release();
      throw error;
    }
  }

  /** An AI begins with the documents of this moment. Another terminal may have had the folder since long before. */
  async bringUpToDate(person: Session, scope: TerminalIdentity, signal: AbortSignal) {
    // Below two holders there is no other terminal that could have kept an older folder. With a
    // shell and an AI the count is 2, and the documents are loaded again.
    if ((this.#shared.get(keyOf(person, scope))?.users ?? 0) < 2) return;
    await optionalContext(
      (limit) => this.#folder(boundTo(person.api, limit), scope, limit, true),
      signal,
    );
  }

  #prepareAnew(person: Session, scope: TerminalIdentity, key: string): SharedWorkspace {
    const lifetime = new AbortController();
    const workspace = { lifetime, ready: this.#prepare(person, scope, lifetime.signal), users: 0 };
    this.#shared.set(key, workspace);
    return workspace;
  }

  /**
   * Runs on the workspace's lifetime, not the first terminal's signal, so closing that tab does
   * not interrupt the others.
   */
  async #prepare(person: Session, scope: TerminalIdentity, lifetime: AbortSignal): Promise<string> {
    const folder = await withTimeLimit(PREPARATION_LIMIT, lifetime, async (limit) => {
      const folder = await this.#folder(boundTo(person.api, limit), scope, limit, 'terminal');
      limit.throwIfAborted();
      return folder;
    });
    // Comes second because it writes into the folder. The limit bounds the first attempt to
    // connect; the connection itself lasts for the lifetime.
    await optionalContext(
      (limit) => attachSavedSsh(this.#options.accesses, { folder, person, scope, lifetime, limit }),
      lifetime,
    );
    return folder;
  }

  async #folder(
    api: CloudCall,
    scope: TerminalIdentity,
    signal: AbortSignal,
    ofWebsite: 'terminal' | true,
  ): Promise<string> {
    const { base, preparation } = this.#options;
    const { userId, orgId, siteId } = scope;
    const website = await terminalWebsite(api, scope);
    const documents = await loadWebsiteDocuments(api, orgId, siteId, signal);
    // The website's id serves as the chat's, and the tab is left out, so all its terminals get the
    // same identity.
    const identity = { userId, orgId, chatId: siteId };
    const repositories = { siteId, api };
    const options = { ofWebsite, website, documents, connection: null, repositories, signal };
    return preparation.prepareWebsiteWorkspace(base(), identity, options);
  }
}

/**
 * The tab is left out so that tabs share. As JSON, the parts stay distinct whatever characters
 * they contain.
 */
const keyOf = ({ userId }: Session, { orgId, siteId }: TerminalIdentity) =>
  JSON.stringify([userId, orgId, siteId]);
