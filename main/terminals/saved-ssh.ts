import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { websiteAccessRequests } from '../../shared/cloud/index.ts';
import { CloudRequestError } from '../base/errors/index.ts';
import { atomicFile, atomicLink } from '../base/files/index.ts';
import { ask, tell } from '../cloud/call/index.ts';
import type { WorkspaceApi } from '../context/working-folder/index.ts';
import { keepProjectRunAlive } from '../website-access/renewal/index.ts';
import type { TerminalIdentity } from './identity.ts';

/** Starts an SSH server on this computer that passes commands on to the website's own server. */
export type StartRelay = (options: {
  cwd: string;
  ephemeralConfig: boolean;
  endsWithClient: boolean;
  runId: string;
  orgId: string;
  origin: string;
  cookie: () => string;
  signal: AbortSignal;
}) => Promise<{ config: string }>;

export interface SavedSshOptions {
  /** Of the cloud service. */
  origin: string;
  /** The session cookie while the terminal's person is the confirmed one, else empty. */
  cookie(scope: TerminalIdentity): string;
  /** Requests in the name of the terminal's person; they fail once somebody else is signed in. */
  api(scope: TerminalIdentity, signal?: AbortSignal): WorkspaceApi;
  startRelay: StartRelay;
}

interface Attachment {
  folder: string;
  scope: TerminalIdentity;
  /** Ends the connection. */
  lifetime: AbortSignal;
  /** Ends the attempt to connect. */
  limit: AbortSignal;
}

const ATTACHED =
  "Use `ssh -F .trellane/ssh-config trellane-site -- '<command>'` for the verified website folder. Trellane checks this website’s current saved access on every remote execution.";
const NONE_SAVED =
  'There is no verified saved SSH connection available to this account for this website.';
const NOT_ATTACHED =
  'Trellane could not attach saved SSH. Local commands and website context are available.';
const NOT_STARTED =
  'Trellane could not start the saved SSH connection. Local commands are available.';

/**
 * Connects the website's folder with its server, when the person has saved access to it. What became of it
 * stands in the folder, for people and agents to read.
 */
export async function attachSavedSsh(options: SavedSshOptions, attachment: Attachment) {
  const { folder, scope, lifetime, limit } = attachment;
  const { origin, startRelay } = options;
  const config = join(folder, '.trellane/ssh-config');
  const note = (status: string) => writeStatus(folder, status, lifetime);

  const signedIn = options.cookie(scope);
  const cookie = () => (options.cookie(scope) === signedIn ? signedIn : '');
  limit.throwIfAborted();
  await rm(config, { force: true });
  limit.throwIfAborted();

  const access = await ask(options.api(scope, limit), websiteAccessRequests.terminalAccess, {
    org: scope.orgId,
    site: scope.siteId,
  }).catch((error) => {
    lifetime.throwIfAborted();
    const refused = error instanceof CloudRequestError && error.status !== 404;
    return refused ? error.message : NOT_ATTACHED;
  });
  if (typeof access === 'string') return note(access);
  if (!access.id) return note(NONE_SAVED);

  const run = { org: scope.orgId, run: access.id };
  const relay = new AbortController();
  const close = () => {
    if (relay.signal.aborted) return;
    relay.abort(lifetime.reason);
    lifetime.removeEventListener('abort', close);
    if (cookie()) void tell(options.api(scope), websiteAccessRequests.end, run).catch(() => {});
  };
  lifetime.addEventListener('abort', close, { once: true });
  if (lifetime.aborted) close();

  try {
    relay.signal.throwIfAborted();
    const started = await startRelay({
      cwd: folder,
      ephemeralConfig: true,
      endsWithClient: true,
      runId: access.id,
      orgId: scope.orgId,
      origin,
      cookie,
      signal: relay.signal,
    });
    await atomicLink(config, started.config, limit);
    await note(ATTACHED);
  } catch {
    close();
    if (!lifetime.aborted) await note(NOT_STARTED);
    return;
  }
  const renewing = options.api(scope, relay.signal);
  keepProjectRunAlive({
    renew: () => tell(renewing, websiteAccessRequests.renew, run),
    signal: relay.signal,
    lost(message) {
      close();
      void note(message).catch(() => {});
    },
  });
}

async function writeStatus(folder: string, status: string, lifetime: AbortSignal) {
  lifetime.throwIfAborted();
  const file = join(folder, '.trellane/terminal-ssh.md');
  await atomicFile(file, `# Saved website SSH\n\n${status}\n`, lifetime);
}
