import {
  createContext,
  type ReactNode,
  useContext,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useState,
  useSyncExternalStore,
} from 'react';
import type { Chat } from '../../shared/cloud/index.ts';
import { forgetKeptWords, usePerson } from '../window/index.ts';
import { Conversation } from './conversation.ts';
import type { ThreadMessage } from './thread/messages.ts';
import { GOES_ON } from './thread/run-reader.ts';
import {
  moveUnsentWords,
  unsentKey,
  unsentWords,
  waitingKey,
  waitingPlace,
} from './unsent-words.ts';

/** Conversations by scope, workspace and chat; a new one is found under its own name as well. */
const kept = new Map<string, Conversation>();
const users = new Map<string, number>();

const Scope = createContext('standalone');

/**
 * Bounds how long conversations go on without being seen: all of them end with the last scope of the same identity. Their
 * replies go on for a person who signs in once more; for anybody else the main process ends them.
 */
export function BackgroundChatScope({
  identity,
  children,
}: {
  identity: string;
  children: ReactNode;
}) {
  useEffect(() => {
    users.set(identity, (users.get(identity) ?? 0) + 1);
    return () => {
      users.set(identity, (users.get(identity) ?? 0) - 1);
      // One that comes back in the same moment finds its conversations again.
      queueMicrotask(() => {
        if (users.get(identity)) return;
        users.delete(identity);
        endConversations((key) => key.startsWith(`${identity}:`), GOES_ON);
      });
    };
  }, [identity]);
  return <Scope value={identity}>{children}</Scope>;
}

type Wanted = {
  orgId: string;
  siteId: string | undefined;
  /** None for a new conversation: it is known by its tab until it is saved. */
  chat: Chat | undefined;
  tabId: string;
  history: readonly ThreadMessage[];
};

/**
 * The conversation of a tab, as it stands; made when there is none. It is found before anything is painted, and
 * stays the tab's own: when a new one is saved, it is kept under its chat as well.
 */
export function useKeptConversation(wanted: Wanted) {
  const scope = useContext(Scope);
  const { id: personId } = usePerson();
  const [conversation, setConversation] = useState<Conversation>();
  const name = (id: string) => `${scope}:${wanted.orgId}:${id}`;

  const open = useEffectEvent(() => {
    const { orgId, siteId, chat, tabId, history } = wanted;
    const key = name(chat?.id ?? tabId);
    const known = kept.get(key);
    known?.show(history);
    const shown = known ?? new Conversation({ personId, orgId, siteId, chat, tabId, history });
    kept.set(key, shown);
    setConversation(shown);
  });
  useLayoutEffect(() => open(), []);

  // A teammate writes there, too, and a worker may have come and gone between two looks.
  const showNewest = useEffectEvent(() => conversation?.show(wanted.history));
  const newest = wanted.history.at(-1)?.id;
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same messages are nothing new
  useEffect(() => showNewest(), [newest]);

  return {
    conversation,
    keepAs: (chatId: string) => conversation && kept.set(name(chatId), conversation),
  };
}

/** The conversation as this window keeps it, while a reply runs there or words wait for one. */
export function useBusyConversation(
  orgId: string,
  chatId: string | undefined,
): Conversation | undefined {
  const scope = useContext(Scope);
  const conversation = chatId ? kept.get(`${scope}:${orgId}:${chatId}`) : undefined;
  const isBusy = useSyncExternalStore(
    conversation?.thread.subscribe ?? toNothing,
    () => conversation?.thread.isBusy ?? false,
  );
  return isBusy ? conversation : undefined;
}
const toNothing = () => () => {};

type ClosedTab = { personId: string; orgId: string; siteId: string | undefined; tabId: string };

/** The tab of a new conversation has been closed: the website's next one takes up its words. */
export function leaveNewConversation({ personId, orgId, siteId, tabId }: ClosedTab) {
  for (const [key, conversation] of kept)
    if (key.endsWith(`:${orgId}:${tabId}`)) {
      // It was saved meanwhile, and is found among the others.
      if (conversation.chat) return;
      kept.delete(key);
      conversation.end();
    }
  moveUnsentWords(unsentKey(personId, orgId, tabId), waitingKey(personId, orgId, siteId));
}

/**
 * The conversation no longer exists: a new one takes up what the person has written there and nobody has got. Answers
 * whether there is anything.
 */
export function handWordsOn(
  { personId, orgId }: Pick<ClosedTab, 'personId' | 'orgId'>,
  { from, to }: { from: string; to: string },
): boolean {
  endConversations((_, { chat }) => chat?.id === from);
  const left = unsentKey(personId, orgId, from);
  const { text, images } = unsentWords(left);
  moveUnsentWords(left, unsentKey(personId, orgId, to));
  return text !== '' || images.length > 0;
}

/** The same of a whole website, for the next new conversation in General. */
export function leaveWebsite(
  { personId, orgId }: Pick<ClosedTab, 'personId' | 'orgId'>,
  { siteId, tabIds }: { siteId: string; tabIds: readonly string[] },
): boolean {
  for (const tabId of tabIds) leaveNewConversation({ personId, orgId, siteId, tabId });
  return handWordsOn({ personId, orgId }, { from: waitingPlace(siteId), to: waitingPlace() });
}

/** The person has signed out: nothing that they wrote stays behind. */
export function forgetConversations(personId: string) {
  endConversations();
  return forgetKeptWords(personId);
}

function endConversations(
  isOver: (key: string, conversation: Conversation) => boolean = () => true,
  reply?: typeof GOES_ON,
) {
  const ending = new Set<Conversation>();
  for (const [key, conversation] of kept)
    if (isOver(key, conversation)) {
      kept.delete(key);
      ending.add(conversation);
    }
  for (const conversation of ending) conversation.end(reply);
}
