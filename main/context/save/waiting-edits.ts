import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { z } from 'zod';
import { hashOf } from '../../../shared/hash.ts';
import { parsedJson } from '../../../shared/parsed.ts';
import type { EditsState } from '../../../shared/runs/index.ts';
import type { Session } from '../../account/session/index.ts';
import { isFinalRefusal } from '../../base/errors/index.ts';
import { atomicFile, standingAt } from '../../base/files/index.ts';
import { createRepetition } from '../../base/repetition/index.ts';
import type { AppState } from '../../base/state.ts';
import { boundTo, type CloudCall } from '../../cloud/call/index.ts';
import { canPublishContext } from '../../repositories/context/index.ts';
import type { WorkingFolders } from '../working-folder/index.ts';
import { createContextSave } from './context-save.ts';
import { saveInSight } from './save-in-sight.ts';
import type { BackgroundUploads } from './uploads.ts';

const PAUSES = { first: 5_000, longest: 60_000 };

/** A working folder in which an agent may have edits that the cloud lacks. */
const editedFolder = z.object({
  orgId: z.string(),
  chatId: z.string(),
  siteId: z.string().nullable(),
  /** Where a skill is written, the context is none of the agent's. */
  savesContext: z.boolean(),
  /** The terminal whose program works in the folder of the website itself. */
  terminal: z.string().optional(),
  /** Absent where no conversation shows how far they are. */
  work: z.object({ folder: z.string(), begun: z.number() }).optional(),
});
type EditedFolder = z.infer<typeof editedFolder>;

interface TerminalWork {
  userId: string;
  orgId: string;
  siteId: string;
  tabId: string;
}

export type TellOfEdits = (
  conversation: { orgId: string; chatId: string },
  edits: EditsState,
) => void;

export type WaitingEdits = ReturnType<typeof createWaitingEdits>;

/**
 * Remembers, over the end of the app, whose folders a reply works in until their edits are in the cloud. What is left
 * is sent by itself, as soon as its person is signed in. What there is to send is found in the folder.
 */
export function createWaitingEdits(options: {
  state: Pick<AppState, 'activeChatRuns'>;
  session: () => Session | undefined;
  /** A private folder of this person. */
  personalFolder: (userId: string) => string;
  workingRoot: () => string;
  workingFolders: Pick<
    WorkingFolders,
    | 'readWebsiteDocuments'
    | 'prepareWithEdits'
    | 'holdFolder'
    | 'holdWebsiteFolder'
    | 'keepSetAside'
    | 'noteOwnEdits'
  >;
  uploads: Pick<BackgroundUploads, 'keep'>;
  /** Tells a conversation how far an earlier reply's edits are. */
  tell: TellOfEdits;
}) {
  const { state, session, personalFolder, workingRoot, workingFolders, uploads } = options;
  const folderOf = (userId: string) => join(personalFolder(userId), 'edits');
  /** The newest reply of each folder: an earlier one's upload says nothing about it. */
  const newest = new Map<string, object>();
  /** Of terminals whose programs still run. */
  const open = new Set<string>();
  /** Conversations of Actions in whose folder an agent works. */
  const carriedOut = new Set<string>();
  /** What the cloud does not take from this person any more; the next start asks once more. */
  const refused = new Set<string>();
  let person: Session | undefined;
  const resending = createRepetition(PAUSES, () => person && void sendAll(person));

  /** A website that a conversation works on besides has its folder under that conversation's id. */
  const conversationOf = ({ chatId }: EditedFolder) => chatId.split(':')[0] ?? '';

  const isWritten = (edited: EditedFolder) => {
    const conversation = conversationOf(edited);
    const isAnswered = [...state.activeChatRuns.keys()].some((key) =>
      key.endsWith(`:${conversation}`),
    );
    return isAnswered || carriedOut.has(conversation);
  };

  async function send(owner: Session, file: string, signal: AbortSignal) {
    const edited = editedFolder.safeParse(parsedJson(await readFile(file, 'utf8'))).data;
    if (edited && isWritten(edited)) return;
    const reply = newest.get(file);
    const tell = (edits: EditsState) =>
      edited && options.tell({ orgId: edited.orgId, chatId: conversationOf(edited) }, edits);
    async function save() {
      if (edited?.terminal) await uploadWebsiteFolder(owner, edited, signal);
      else if (edited) await upload(owner, edited, signal);
      const isNewest = newest.get(file) === reply;
      if (isNewest) await forget(owner.userId, file, edited);
      return isNewest;
    }
    const { saved } = await saveInSight({ work: edited?.work ? [edited.work] : [], save, tell });
    await saved.catch((error) => {
      if (!isFinalRefusal(error) || error.status === 409) return;
      refused.add(file);
      tell('refused');
    });
  }

  async function upload(owner: Session, edited: EditedFolder, signal: AbortSignal) {
    const { orgId, chatId, siteId, savesContext } = edited;
    const root = workingRoot();
    const identity = { userId: owner.userId, orgId, chatId };
    const own = boundTo(owner.lastingApi, signal);
    // A reply that begins meanwhile prepares the folder for itself, and must not lose its access to the website again.
    const leaveToReply = () => {
      if (isWritten(edited)) throw new Error('A reply works in this folder again.');
    };
    const preparing: CloudCall = (...request) => {
      leaveToReply();
      return own(...request);
    };
    const documents = siteId
      ? await workingFolders.readWebsiteDocuments(
          root,
          identity,
          { siteId, api: preparing },
          signal,
        )
      : [];
    const folder = await workingFolders.prepareWithEdits(root, identity, {
      website: null,
      documents,
      connection: null,
      repositories: { siteId, api: preparing },
      signal,
      skipsWebsiteFolder: true,
    });
    const save = createContextSave({
      api: own,
      folder,
      orgId,
      siteId,
      documents,
      onSetAside: (edits) => workingFolders.keepSetAside(identity, edits),
    });
    await workingFolders.holdFolder(root, identity, async () => {
      leaveToReply();
      await save.saveAll(signal, { withContext: savesContext });
    });
  }

  /** Other programs may work there, so that it stays as it was prepared. */
  async function uploadWebsiteFolder(
    { userId, lastingApi }: Session,
    { orgId, siteId }: EditedFolder,
    signal: AbortSignal,
  ) {
    if (!siteId) return;
    await workingFolders.holdWebsiteFolder(
      workingRoot(),
      { userId, orgId, siteId },
      async (folder) => {
        const save = createContextSave({
          api: boundTo(lastingApi, signal),
          folder,
          orgId,
          siteId,
          documents: [],
          onSetAside: (edits) => workingFolders.keepSetAside({ userId }, edits),
        });
        await save.saveAll(signal, { withContext: true });
      },
    );
  }

  const filesOf = async (userId: string) => {
    const folder = folderOf(userId);
    const names = await readdir(folder).catch(() => []);
    return names
      .map((name) => join(folder, name))
      .filter((file) => !refused.has(file) && !open.has(file));
  };

  async function sendAll(owner: Session) {
    const isHere = () => person === owner && !owner.signal.aborted;
    for (const file of await filesOf(owner.userId))
      if (isHere()) await uploads.keep((signal) => send(owner, file, signal));
    if (isHere() && (await filesOf(owner.userId)).length) resending.again();
    else resending.ended();
  }

  const fileOf = (
    userId: string,
    { orgId, chatId, terminal }: Pick<EditedFolder, 'orgId' | 'chatId' | 'terminal'>,
  ) => {
    const name = hashOf(JSON.stringify([orgId, chatId, ...(terminal ? [terminal] : [])]));
    return join(folderOf(userId), `${name}.json`);
  };
  async function remember(file: string, edited: EditedFolder) {
    refused.delete(file);
    await mkdir(dirname(file), { recursive: true, mode: 0o700 });
    await atomicFile(file, `${JSON.stringify(edited)}\n`);
  }

  /** Whatever comes to stand in the folder from now on is somebody else's. */
  async function forget(userId: string, file: string, edited: EditedFolder | undefined) {
    if (edited) {
      const { orgId, chatId, siteId, terminal } = edited;
      const owner = terminal && siteId ? { userId, orgId, siteId } : { userId, orgId, chatId };
      await workingFolders.noteOwnEdits(workingRoot(), owner);
    }
    await rm(file, { force: true });
  }

  return {
    /** Whether those who work in a folder may have left edits there: a conversation's own agent, or a website's terminals. */
    async areIn(owner: Parameters<WorkingFolders['noteOwnEdits']>[1]) {
      const { userId, orgId } = owner;
      if ('chatId' in owner) return (await standingAt(fileOf(userId, owner))) !== undefined;
      const folder = folderOf(userId);
      const names = await readdir(folder).catch(() => []);
      const waiting = await Promise.all(
        names.map(async (name) => {
          const text = await readFile(join(folder, name), 'utf8').catch(() => '');
          return editedFolder.safeParse(parsedJson(text)).data;
        }),
      );
      return waiting.some(
        (one) => one?.terminal && one.orgId === orgId && one.siteId === owner.siteId,
      );
    },

    /** A program starts in a website's terminal. Once the answer is called, what it has written is sent. */
    async beginTerminal({ userId, orgId, siteId, tabId }: TerminalWork): Promise<() => void> {
      const edited = { orgId, chatId: siteId, siteId, savesContext: true, terminal: tabId };
      const file = fileOf(userId, edited);
      open.add(file);
      await remember(file, edited);
      return () => {
        open.delete(file);
        if (person) resending.again();
      };
    },

    /** An Action is carried out in its conversation's folder, which nothing else prepares until the answer is called. */
    leaveToAction(chatId: string): () => void {
      carriedOut.add(chatId);
      return () => {
        carriedOut.delete(chatId);
        if (person) resending.again();
      };
    },

    /**
     * An agent starts to work in a folder. The answer is called once the folder has been saved, and says whether the
     * cloud has its edits with that.
     */
    async begin(
      userId: string,
      edited: EditedFolder,
      workingFolder: string,
    ): Promise<() => Promise<boolean>> {
      const file = fileOf(userId, edited);
      const reply = {};
      newest.set(file, reply);
      await remember(file, { ...edited, work: { folder: workingFolder, begun: Date.now() } });
      if (person) resending.again();
      return async () => {
        // From a fallback nothing is saved: its edits come by way of the conversation's own folder.
        const isSaved = canPublishContext(join(workingFolder, '.trellane/context'));
        if (isSaved && newest.get(file) === reply) await forget(userId, file, edited);
        return isSaved;
      };
    },

    /** The person is confirmed. Called again, it does nothing. */
    sendWaitingEdits() {
      const here = session();
      if (!here || here === person) return;
      person = here;
      refused.clear();
      void sendAll(here);
    },

    /** The person leaves; their edits stay on this computer. */
    stop() {
      person = undefined;
      resending.stop();
    },
  };
}
