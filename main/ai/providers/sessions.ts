const IDLE_LIMIT = 10 * 60_000;
const MOST_IDLE = 2;
const BUSY = 'This conversation already has an active provider turn.';

/** A running AI tool that remembers a conversation. */
export interface RetainedSession {
  /** Something that a reply has left running in the background has not ended yet. */
  readonly worksInBackground?: boolean;
  /** Such work was under way when the tool was ended. */
  readonly wasCutOff?: boolean;
  /** Ends the tool. */
  close(): void;
}

interface Entry {
  orgId: string;
  chatId: string;
  session: RetainedSession;
  busy: boolean;
  /** The message after which the session may go on. */
  anchor: string | undefined;
  /** What the tool has said by itself since. */
  laterAnchors: string[];
  expiry: NodeJS.Timeout | undefined;
  /** The person allowed something for as long as this session lives. */
  permissionScope: boolean;
}

/**
 * Keeps the AI tools running between the replies of a conversation, so that the next message goes to a
 * tool that remembers it. Whatever leaves the registry is closed.
 */
export type ProviderSessions = ReturnType<typeof createProviderSessions>;

export function createProviderSessions() {
  /** In the order in which they were last retained. */
  const sessions = new Map<string, Entry>();

  /** Those of a conversation, of a workspace, or all of them. */
  const of = (orgId?: string, chatId?: string) =>
    [...sessions].filter(
      ([, entry]) =>
        (orgId ?? entry.orgId) === entry.orgId && (chatId ?? entry.chatId) === entry.chatId,
    );

  /** Nobody uses it, and it may make room for others. */
  const isIdle = ({ busy, permissionScope, session }: Entry) =>
    !busy && !permissionScope && !session.worksInBackground;

  /** What works in the background is not idle, however long nobody speaks to it. */
  const expiryOf = (key: string): NodeJS.Timeout =>
    setTimeout(() => {
      const entry = sessions.get(key);
      if (entry?.session.worksInBackground) entry.expiry = expiryOf(key);
      else forgetProviderSession(key);
    }, IDLE_LIMIT).unref();

  function forgetProviderSession(key: string, expected?: RetainedSession) {
    const entry = sessions.get(key);
    if (!entry || (expected && entry.session !== expected)) return;
    sessions.delete(key);
    clearTimeout(entry.expiry);
    entry.session.close();
  }

  return {
    forgetProviderSession,

    /**
     * Takes the session of a key for a turn. One that would go on after another message than
     * `previousMessageId` is closed; the empty text counts as another message.
     */
    getProviderSession(key: string, previousMessageId?: string): RetainedSession | undefined {
      const entry = sessions.get(key);
      if (!entry) return undefined;
      if (entry.busy) throw new Error(BUSY);
      const anchors = [entry.anchor, ...entry.laterAnchors];
      if (previousMessageId !== undefined && !anchors.includes(previousMessageId)) {
        forgetProviderSession(key);
        return undefined;
      }
      clearTimeout(entry.expiry);
      entry.busy = true;
      return entry.session;
    },

    /** Registers a new session, busy with its first turn, in place of the conversation's others. */
    rememberProviderSession(
      { key, orgId, chatId }: { key: string; orgId: string; chatId: string },
      session: RetainedSession,
    ) {
      const others = of(orgId, chatId);
      if (others.some(([, entry]) => entry.busy)) throw new Error(BUSY);
      for (const [other] of others) forgetProviderSession(other);
      sessions.set(key, {
        orgId,
        chatId,
        session,
        busy: true,
        anchor: undefined,
        laterAnchors: [],
        expiry: undefined,
        permissionScope: false,
      });
    },

    /** Keeps the session after a completed turn whose reply is saved under `nextMessageId`. */
    retainProviderSession(key: string, nextMessageId?: string) {
      const entry = sessions.get(key);
      if (!entry) return;
      clearTimeout(entry.expiry);
      entry.busy = false;
      if (entry.anchor !== nextMessageId) entry.laterAnchors = [];
      entry.anchor = nextMessageId;
      entry.expiry = entry.permissionScope ? undefined : expiryOf(key);
      sessions.delete(key);
      sessions.set(key, entry);
      const idle = [...sessions].filter(([, other]) => isIdle(other));
      for (const [oldest] of idle.slice(0, -MOST_IDLE)) forgetProviderSession(oldest);
    },

    /** The tools that still work on something that the last reply of their conversation has left running. */
    backgroundWork: (orgId?: string, chatId?: string) =>
      of(orgId, chatId).flatMap(([, { busy, session }]) =>
        !busy && session.worksInBackground ? session : [],
      ),

    /** The session may go on after this message as well. */
    alsoGoesOnAfter(key: string, messageId: string) {
      sessions.get(key)?.laterAnchors.push(messageId);
    },

    /** From now on the session neither expires nor makes room for others. */
    retainPermissionScope(key: string) {
      const entry = sessions.get(key);
      if (!entry) return;
      entry.permissionScope = true;
      clearTimeout(entry.expiry);
    },

    /** Closes the sessions of a conversation, of a workspace, or all of them. */
    clearProviderSessions(orgId?: string, chatId?: string) {
      for (const [key] of of(orgId, chatId)) forgetProviderSession(key);
    },
  };
}
