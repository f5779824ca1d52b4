import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import type { TerminalScope } from '../../shared/bridge/index.ts';
import { websiteAccessRequests } from '../../shared/cloud/index.ts';
import type { Session } from '../account/session/index.ts';
import { CloudRequestError, isFinalRefusal, SafeToolError } from '../base/errors/index.ts';
import { atomicFile, atomicLink } from '../base/files/index.ts';
import { createRepetition } from '../base/repetition/index.ts';
import { ask } from '../cloud/call/index.ts';
import type { WebsiteAccesses } from '../website-access/access/index.ts';

interface Attachment {
  folder: string;
  person: Session;
  scope: TerminalScope;
  /** Ends the connection. */
  lifetime: AbortSignal;
  /** Ends the attempt to connect. */
  limit: AbortSignal;
}

const PAUSES = { first: 5000, longest: 60_000 };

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
 * stands in the folder, for people and agents to read. A connection that was lost, as while the computer slept,
 * and one that the network kept away are made anew for as long as the folder is worked in.
 */
export async function attachSavedSsh(
  accesses: Pick<WebsiteAccesses, 'open'>,
  attachment: Attachment,
) {
  const { lifetime } = attachment;
  const repetition = createRepetition(PAUSES, () => attempt(lifetime));
  lifetime.addEventListener('abort', repetition.stop, { once: true });

  async function attempt(limit: AbortSignal) {
    const isSettled = await connect(accesses, { ...attachment, limit }, repetition.again).catch(
      () => false,
    );
    if (lifetime.aborted) return;
    if (isSettled) repetition.ended();
    else repetition.again();
  }
  await attempt(attachment.limit);
}

/** Answers whether it is known how the person stands with the server. */
async function connect(
  accesses: Pick<WebsiteAccesses, 'open'>,
  { folder, person, scope, lifetime, limit }: Attachment,
  lost: () => void,
): Promise<boolean> {
  const config = join(folder, '.trellane/ssh-config');
  const note = (status: string) => writeStatus(folder, status, lifetime);
  limit.throwIfAborted();
  await rm(config, { force: true });
  limit.throwIfAborted();

  let isRefused = true;
  const access = await accesses
    .open({
      person,
      orgId: scope.orgId,
      async ask(api) {
        const place = { org: scope.orgId, site: scope.siteId };
        const granted = await ask(api, websiteAccessRequests.terminalAccess, place);
        if (!granted.id) throw new SafeToolError(NONE_SAVED);
      },
      signal: lifetime,
      lost(message) {
        lost();
        void note(message).catch(() => {});
      },
    })
    .catch((error) => {
      lifetime.throwIfAborted();
      isRefused = error instanceof SafeToolError || isFinalRefusal(error);
      const isTold =
        error instanceof SafeToolError ||
        (error instanceof CloudRequestError && error.status !== 404);
      return isTold ? error.message : NOT_ATTACHED;
    });
  if (typeof access === 'string') {
    await note(access);
    return isRefused;
  }

  try {
    const relay = await access.startSsh({
      cwd: folder,
      ephemeralConfig: true,
      endsWithClient: true,
    });
    await atomicLink(config, relay.config, limit);
    await note(ATTACHED);
    return true;
  } catch {
    void access.close();
    if (!lifetime.aborted) await note(NOT_STARTED);
    return false;
  }
}

async function writeStatus(folder: string, status: string, lifetime: AbortSignal) {
  lifetime.throwIfAborted();
  const file = join(folder, '.trellane/terminal-ssh.md');
  await atomicFile(file, `# Saved website SSH\n\n${status}\n`, lifetime);
}
