import { z } from 'zod';
import { asSent, websiteAccessRequests } from '../../../shared/cloud/index.ts';
import type { Session } from '../../account/session/index.ts';
import { ask, type CloudCall, persistent, tell } from '../../cloud/call/index.ts';
import { type AskPerson, admitBesideNeighbours } from '../neighbours/index.ts';
import type { SshRelay, SshRelayOptions } from '../relay/index.ts';
import { keepProjectRunAlive } from '../renewal/index.ts';
import { createHeldAccesses } from './held.ts';

/** A way to the server of a live website. It is renewed until it ends. */
export interface WebsiteAccess<Granted> {
  id: string;
  /** What the cloud has answered. */
  granted: Granted;
  /** Asks what commands on the server run in. Comes before the first of them. */
  connection(limit?: AbortSignal): Promise<unknown>;
  /** Lets the SSH client of a working folder reach the server, for as long as the access lasts. */
  startSsh(client: SshClient, limit?: AbortSignal): Promise<SshRelay>;
  /** Ends the commands and gives the access back; called again it does nothing more. */
  close(): Promise<void>;
}
interface SshClient
  extends Pick<
    SshRelayOptions,
    'cwd' | 'workplace' | 'onActivity' | 'ephemeralConfig' | 'endsWithClient'
  > {
  /** For agents. A person's own terminal asks nobody. */
  askPerson?: AskPerson;
  /** The files that they have to bring to the website. */
  brought?: readonly string[];
}

/** Commands wait as long for a service that is away. */
const LONGEST_ABSENCE = 2 * 60_000;

interface AccessRequest<Granted> {
  /** In whose name. */
  person: Session;
  orgId: string;
  /** Asks the cloud for the access. When this fails after all, or comes too late, the access goes back. */
  ask: (api: CloudCall) => Promise<Granted>;
  /** Ends the access. */
  signal: AbortSignal;
  /** Told why, when the cloud has taken the access away. */
  lost: (message: string) => void;
}

const named = z.object({ id: z.string() });

export type WebsiteAccesses = ReturnType<typeof createWebsiteAccesses>;

/** The one way to live websites, for replies, Actions and terminals. */
export function createWebsiteAccesses({
  startRelay,
  ...options
}: Parameters<typeof createHeldAccesses>[0] & {
  startRelay: (relay: Omit<SshRelayOptions, 'localSsh' | 'agent'>) => Promise<SshRelay>;
}) {
  const { hold, returnLeft } = createHeldAccesses(options);
  const commands = new Set<string>();

  async function open<Granted>(request: AccessRequest<Granted>): Promise<WebsiteAccess<Granted>> {
    const { person, orgId, signal, lost } = request;
    const api = person.lastingApi;
    const ending = new AbortController();
    let run: { org: string; run: string } | undefined;
    let giveBack = async () => {};
    let returned: Promise<void> | undefined;
    const close = () => {
      signal.removeEventListener('abort', close);
      ending.abort(signal.reason);
      returned ??= giveBack();
      return returned;
    };

    signal.throwIfAborted();
    try {
      const granted = await request.ask(async (...call) => {
        const answer = await api(...call);
        const { id } = named.safeParse(answer).data ?? {};
        run = id === undefined ? undefined : { org: orgId, run: id };
        if (run) giveBack = hold(person, run);
        return answer;
      });
      signal.throwIfAborted();
      if (!run) throw new Error('The cloud has named no access.');
      const access = run;
      signal.addEventListener('abort', close, { once: true });
      const patient = persistent(api, { signal: ending.signal, limit: LONGEST_ABSENCE });
      const surroundings = () =>
        ask(patient, websiteAccessRequests.surroundings, access, { signal: ending.signal });
      keepProjectRunAlive({
        renew: () => tell(api, websiteAccessRequests.renew, access, { signal: ending.signal }),
        signal: ending.signal,
        lost(message) {
          void close();
          lost(message);
        },
      });
      return {
        id: access.run,
        granted,
        connection: (limit = ending.signal) =>
          ask(api, asSent(websiteAccessRequests.openSsh), access, { signal: limit }),
        startSsh: ({ askPerson, brought, ...client }, limit = ending.signal) =>
          startRelay({
            ...client,
            ...(askPerson && {
              admit: admitBesideNeighbours(surroundings, askPerson, brought),
            }),
            onActivity(id, state, command) {
              if (state === 'running') commands.add(id);
              else commands.delete(id);
              client.onActivity?.(id, state, command);
            },
            accessId: access.run,
            orgId,
            person,
            signal: AbortSignal.any([ending.signal, limit]),
          }),
        close,
      };
    } catch (error) {
      void close();
      throw error;
    }
  }

  return { open, returnLeft, runningCommands: () => commands.size };
}
