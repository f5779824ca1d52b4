import { asSent, websiteAccessRequests } from '../../shared/cloud/index.ts';
import { optionalContext } from '../base/optional-context/index.ts';
import { ask, type CloudCall, tell } from '../cloud/call/index.ts';
import { chatProject, type GrantedAccess } from '../context/working-folder/index.ts';
import type { SshRelay, SshRelayOptions } from './relay/index.ts';
import { keepProjectRunAlive } from './renewal/index.ts';

export type StartRelay = (options: Omit<SshRelayOptions, 'localSsh'>) => Promise<SshRelay>;

export interface WebsiteAccess {
  project: GrantedAccess;
  /** What the agent has to know of the website's server; nothing when the reply may not use it. */
  connection(): Promise<unknown>;
  /** Lets the agent's commands in this folder reach the server. Answers whether they do. */
  startSsh(folder: string): Promise<boolean>;
  /** Ends the commands and gives the access back; called again it does nothing. */
  close(): void;
}

interface AccessOptions {
  api: CloudCall;
  origin: string;
  cookie: () => string;
  startRelay: StartRelay;
  orgId: string;
  chat: { id: string; site_id: string | null };
  incidentId: string;
  signal: AbortSignal;
  lost: (message: string) => void;
  onCommand: NonNullable<SshRelayOptions['onActivity']>;
}

/**
 * A reply's access to the website of its conversation, renewed while the reply runs. Nothing when the cloud
 * did not admit it in time: the reply then goes on without.
 */
export async function openWebsiteAccess(
  options: AccessOptions,
): Promise<WebsiteAccess | undefined> {
  const { api, orgId, signal, lost } = options;
  const end = (run: string) =>
    void tell(api, websiteAccessRequests.end, { org: orgId, run }).catch(() => {});
  const project = await admittedProject(options, end);
  if (!project) return undefined;

  const run = { org: orgId, run: project.id };
  const stopRenewal = keepProjectRunAlive({
    renew: () => tell(api, websiteAccessRequests.renew, run, { signal }),
    signal,
    lost,
  });
  let relay: SshRelay | undefined;
  let closed = false;
  return {
    project,
    async connection() {
      if (!offersSsh(project)) return undefined;
      return optionalContext(
        (limit) => ask(api, asSent(websiteAccessRequests.openSsh), run, { signal: limit }),
        signal,
      );
    },
    async startSsh(folder) {
      const { origin, cookie, startRelay, onCommand } = options;
      relay = await optionalContext(
        (limit) =>
          startRelay({
            cwd: folder,
            runId: project.id,
            orgId,
            origin,
            cookie,
            signal: limit,
            onActivity: onCommand,
          }),
        signal,
      );
      if (closed) relay?.close();
      return relay !== undefined;
    },
    close() {
      if (closed) return;
      closed = true;
      stopRenewal();
      relay?.close();
      end(project.id);
    },
  };
}

const offersSsh = ({ context }: GrantedAccess) =>
  context.websiteWritesAvailable === true &&
  (context.website.connection as { sshAvailable?: unknown } | undefined)?.sshAvailable === true;

async function admittedProject(
  { api, orgId, chat, incidentId, signal }: AccessOptions,
  end: (id: string) => void,
): Promise<GrantedAccess | undefined> {
  // Not bound to the reply's cancellation: an access that is granted late has to be given back.
  const create: typeof api = async (path, method, body) => {
    const answer = await api(path, method, { ...(body as object), incidentId });
    const { id } = Object(answer) as { id?: unknown };
    if (typeof id === 'string') granted = id;
    return answer;
  };
  let granted: string | undefined;
  const admitting = chatProject(create, orgId, chat.id, chat);
  let project: GrantedAccess | null | undefined;
  try {
    project = await optionalContext(() => admitting, signal);
    return project ?? undefined;
  } finally {
    if (!project) void admitting.catch(() => {}).then(() => granted && end(granted));
  }
}
