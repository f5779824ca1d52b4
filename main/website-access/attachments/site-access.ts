import { mkdir, readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { reading, websiteAccessRequests } from '../../../shared/cloud/index.ts';
import type { Session } from '../../account/session/index.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import { atomicFile } from '../../base/files/index.ts';
import { ask } from '../../cloud/call/index.ts';
import { createContextSave, type WaitingEdits } from '../../context/save/index.ts';
import type { WorkingFolders, WorkspaceApi } from '../../context/working-folder/index.ts';
import type { WebsiteAccesses } from '../access/index.ts';
import type { AskPerson } from '../neighbours/index.ts';
import { SSH_HOST, type SshRelayOptions } from '../relay/index.ts';
import { attachmentRequestId } from './request-id.ts';

/** What the agent is told of a website that it may work on. */
export interface WebsiteAttachment {
  workspaceId: string;
  siteId: string;
  /** A local folder with the website's context; the website's files are on its server. */
  cwd: string;
  cwdPurpose: 'local-context';
  /** As the agent writes it with each command: from the conversation's folder. */
  sshConfig: string;
  sshHost: string;
  fileAccess: 'remote-ssh';
  context: unknown;
}

export interface GeneralSiteAccessOptions {
  /** Ends with the reply. */
  api: WorkspaceApi;
  /** Whom the reply is for. */
  person: Session;
  sourceChatId: string;
  /** The message that the reply answers. */
  incidentId: string;
  /** The conversation's own access to a website, when it has one. */
  parentRunId?: string;
  /** The folder in which the AI tools work. */
  workingRoot: string;
  /** That of the conversation, where the agent works that attaches them. */
  workplace: string;
  /** The reply's cancellation; it closes the session. */
  signal: AbortSignal;
  /** Whether this conversation may work on websites at all. */
  allowed: boolean;
  onCommand: NonNullable<SshRelayOptions['onActivity']>;
  askPerson: AskPerson;
  /** Told why, when the cloud has taken an access away. */
  revoked: (message: string) => void;
}

export interface AttachmentServices
  extends Pick<
    WorkingFolders,
    'prepareWebsiteWorkspace' | 'holdFolder' | 'readWebsiteDocuments' | 'keepSetAside'
  > {
  accesses: Pick<WebsiteAccesses, 'open'>;
  waitingEdits: Pick<WaitingEdits, 'begin'>;
}

export type GeneralSiteAccess = ReturnType<typeof generalSiteAccess>;

const context = z.object({
  website: z.looseObject({
    id: z.string(),
    connection: z.looseObject({ sshAvailable: z.boolean().optional() }).optional(),
  }),
  websiteWritesAvailable: z.boolean().optional(),
});
const generalAccess = reading(
  websiteAccessRequests.generalAccess,
  z.object({ context: context.optional().catch(undefined) }),
);

const ended = () => new SafeToolError('The website attachment session ended.');
const notAdmitted = () => new SafeToolError('The selected website could not be admitted.');

/** The websites that a reply works on besides, or without, the one of its conversation. */
export function generalSiteAccess(options: GeneralSiteAccessOptions, services: AttachmentServices) {
  const { api, person, sourceChatId, signal } = options;
  const { userId } = person;
  const attached = new Map<string, Promise<WebsiteAttachment>>();
  const stops = new Set<() => void>();
  /** How the agent's edits of each website's context come to the cloud. */
  const contexts = new Map<
    string,
    {
      siteId: string;
      folder: string;
      save: (signal: AbortSignal) => Promise<boolean>;
    }
  >();
  /** Accesses on their way back: the next one of the website asks under the same id. */
  const returning = new Map<string, Promise<unknown>>();
  let generation = 0;
  let closed = false;

  function assertOpen(since: number) {
    signal.throwIfAborted();
    if (closed || generation !== since) throw ended();
  }

  async function attach(workspaceId: string, siteId: string): Promise<WebsiteAttachment> {
    const since = generation;
    if (!options.allowed) throw new SafeToolError('This discussion cannot execute website work.');
    assertOpen(since);
    const key = `${workspaceId}:${siteId}`;
    const known = attached.get(key);
    if (known) return known;
    const attachment = attachAnew(workspaceId, siteId, key, since);
    attached.set(key, attachment);
    attachment.catch(() => {
      if (attached.get(key) === attachment) attached.delete(key);
    });
    return attachment;
  }

  async function attachAnew(workspaceId: string, siteId: string, key: string, since: number) {
    await returning.get(key);
    const { incidentId, parentRunId } = options;
    const access = await services.accesses.open({
      person,
      orgId: workspaceId,
      ask: (api) =>
        ask(api, generalAccess, {
          org: workspaceId,
          site: siteId,
          body: {
            sourceChatId,
            incidentId,
            requestId: attachmentRequestId({ ...options, userId, workspaceId, siteId }),
            ...(parentRunId && { parentRunId }),
          },
        }),
      signal,
      lost(message) {
        stop();
        options.revoked(message);
      },
    });

    let stopped = false;
    const attachment = attached.get(key);
    const stop = () => {
      if (stopped) return;
      stopped = true;
      if (attached.get(key) === attachment) attached.delete(key);
      returning.set(key, access.close());
      stops.delete(stop);
    };
    stops.add(stop);
    const assertAttached = () => {
      assertOpen(since);
      if (stopped) throw ended();
    };

    try {
      signal.throwIfAborted();
      const { context } = access.granted;
      if (closed || generation !== since || context?.website.id !== siteId) throw notAdmitted();
      if (!context.website.connection?.sshAvailable || !context.websiteWritesAvailable)
        throw new SafeToolError(
          'The current website grant does not permit native server access. Check its saved setup or request access.',
        );

      const connection = await access.connection();
      const identity = { userId, orgId: workspaceId, chatId: `${sourceChatId}:${siteId}` };
      const { workingRoot } = options;
      const documents = await services.readWebsiteDocuments(
        workingRoot,
        identity,
        { siteId, api },
        signal,
      );
      const cwd = await services.prepareWebsiteWorkspace(workingRoot, identity, {
        website: context.website,
        documents,
        connection,
        repositories: { siteId, api },
        signal,
      });
      assertAttached();
      const relay = await access.startSsh({
        cwd,
        workplace: options.workplace,
        onActivity: options.onCommand,
        askPerson: options.askPerson,
      });
      const sshConfig = `.trellane/${siteId.slice(0, 8)}/ssh-config`;
      await copyWithFolder(relay.config, join(options.workplace, sshConfig));
      assertAttached();

      const { chatId } = identity;
      const edited = { orgId: workspaceId, chatId, siteId, savesContext: true };
      const editsArrived = await services.waitingEdits.begin(userId, edited, cwd);
      const save = createContextSave({
        api: person.lastingApi,
        folder: cwd,
        orgId: workspaceId,
        siteId,
        documents,
        onSetAside: (edits) => services.keepSetAside(identity, edits),
      });
      contexts.set(key, {
        siteId,
        folder: cwd,
        save: (until) =>
          services.holdFolder(options.workingRoot, identity, async () => {
            await save.saveContext(until);
            return editsArrived();
          }),
      });
      return {
        workspaceId,
        siteId,
        cwd,
        cwdPurpose: 'local-context',
        sshConfig,
        sshHost: SSH_HOST,
        fileAccess: 'remote-ssh',
        context: context.website,
      } as const;
    } catch (error) {
      // A request that was under way ends with it, in words of its own.
      const isDetached = stopped && !signal.aborted;
      stop();
      throw isDetached ? ended() : error;
    }
  }

  /** Ends every attachment, also those that are being made. */
  function detachAll() {
    generation++;
    for (const stop of stops) stop();
  }

  function close() {
    if (closed) return;
    closed = true;
    signal.removeEventListener('abort', close);
    detachAll();
  }
  signal.addEventListener('abort', close, { once: true });
  if (signal.aborted) close();

  /**
   * Brings the agent's edits of the websites' contexts to the cloud. Once begun it goes on after the session
   * was closed, until its own signal fires. What fails is left for the next time; answers whether nothing is.
   */
  async function flush(until = signal): Promise<boolean> {
    if (closed) return true;
    let haveArrived = true;
    for (const [key, { save }] of [...contexts]) {
      if (until.aborted) return false;
      const isSaved = await save(until).catch(() => false);
      if (isSaved && !attached.has(key)) contexts.delete(key);
      haveArrived &&= isSaved;
    }
    return haveArrived;
  }

  /** Ends the attachments while their agent goes on, with all that it has written there. */
  async function detach() {
    detachAll();
    await flush();
  }

  return {
    attach,
    detach,
    close,
    flush,
    /** In which the agent may have written what the cloud lacks. */
    folders: () => [...contexts.values()].map(({ siteId, folder }) => ({ siteId, folder })),
  };
}

async function copyWithFolder(from: string, to: string) {
  await mkdir(dirname(to), { recursive: true, mode: 0o700 });
  await atomicFile(to, await readFile(from));
}
