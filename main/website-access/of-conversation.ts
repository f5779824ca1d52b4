import type { Session } from '../account/session/index.ts';
import { optionalContext } from '../base/optional-context/index.ts';
import { chatProject, type GrantedAccess } from '../context/working-folder/index.ts';
import type { WebsiteAccess, WebsiteAccesses } from './access/index.ts';
import type { AskPerson } from './neighbours/index.ts';
import type { SshRelayOptions } from './relay/index.ts';

export interface ConversationAccess extends Pick<WebsiteAccess<GrantedAccess>, 'id' | 'close'> {
  granted: GrantedAccess;
  /** What the agent has to know of the website's server; nothing when the reply may not use it. */
  connection(): Promise<unknown>;
  /** Lets the agent's commands in this folder reach the server. Answers whether they do. */
  startSsh(folder: string): Promise<boolean>;
}

interface AccessOptions {
  accesses: Pick<WebsiteAccesses, 'open'>;
  person: Session;
  orgId: string;
  chat: { id: string; site_id: string | null };
  incidentId: string;
  /** Of the app. */
  startId: string;
  signal: AbortSignal;
  lost: (message: string) => void;
  onCommand: NonNullable<SshRelayOptions['onActivity']>;
  askPerson: AskPerson;
}

/**
 * A reply's access to the website of its conversation. Nothing when the cloud did not grant it in time: the reply then
 * goes on without.
 */
export async function openConversationAccess(
  options: AccessOptions,
): Promise<ConversationAccess | undefined> {
  const { accesses, person, orgId, chat, signal, lost, onCommand } = options;
  const { incidentId, startId, askPerson } = options;
  if (!chat.site_id) return undefined;
  const opening = accesses.open({
    person,
    orgId,
    ask: (api) => chatProject(api, orgId, chat, { incidentId, startId }),
    signal,
    lost,
  });
  let access: Awaited<typeof opening> | undefined;
  try {
    access = await optionalContext(() => opening, signal);
  } finally {
    if (!access)
      opening.then(
        (late) => late.close(),
        () => {},
      );
  }
  if (!access?.granted) return undefined;
  const { id, granted, close, connection, startSsh } = access;
  return {
    id,
    granted,
    close,
    connection: async () => (offersSsh(granted) ? optionalContext(connection, signal) : undefined),
    startSsh: async (cwd) =>
      (await optionalContext(
        (limit) => startSsh({ cwd, onActivity: onCommand, askPerson }, limit),
        signal,
      )) !== undefined,
  };
}

const offersSsh = ({ context }: GrantedAccess) =>
  context.websiteWritesAvailable === true &&
  (context.website.connection as { sshAvailable?: unknown } | undefined)?.sshAvailable === true;
