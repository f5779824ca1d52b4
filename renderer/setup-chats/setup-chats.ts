import { isObject, parsedJson } from '../../shared/parsed.ts';
import { SETUP_CHAT_STEPS, type SetupChatStep } from './step-chats.ts';

/** A conversation that helped with a step. Its website is empty until one was chosen. */
export interface SetupChat {
  step: SetupChatStep;
  chatId: string;
  hostingId: string;
  siteId: string;
}

interface Scope {
  hostingId: string;
  siteId: string;
}

const MAX_SAVED = 40;

export const setupChatsKey = (userId: string, orgId: string) =>
  `trellane:setup-chats:v1:${encodeURIComponent(userId)}:${encodeURIComponent(orgId)}`;

/** What an earlier visit has saved, as far as it can be read. */
export function readSetupChats(text: string | null): readonly SetupChat[] {
  const saved = text === null ? undefined : parsedJson(text);
  if (!Array.isArray(saved)) return [];
  return saved
    .filter(
      (entry): entry is SetupChat =>
        isObject(entry) &&
        SETUP_CHAT_STEPS.some((step) => step === entry.step) &&
        typeof entry.chatId === 'string' &&
        entry.chatId !== '' &&
        typeof entry.hostingId === 'string' &&
        typeof entry.siteId === 'string',
    )
    .map(({ step, chatId, hostingId, siteId }) => ({ step, chatId, hostingId, siteId }))
    .slice(-MAX_SAVED);
}

/** Takes the place of the step's former conversation. The same list for one that it holds already. */
export function withSetupChat(chats: readonly SetupChat[], added: SetupChat): readonly SetupChat[] {
  const isSamePlace = ({ step, hostingId, siteId }: SetupChat) =>
    step === added.step && hostingId === added.hostingId && siteId === added.siteId;
  if (chats.some((chat) => isSamePlace(chat) && chat.chatId === added.chatId)) return chats;
  const others = chats.filter((chat) => !isSamePlace(chat) && chat.chatId !== added.chatId);
  return [...others, added].slice(-MAX_SAVED);
}

/** One for each step: the website's own last one, else the last one without a website. */
export function setupChatsFor(
  chats: readonly SetupChat[],
  { hostingId, siteId }: Scope,
  exists: (chatId: string) => boolean,
): SetupChat[] {
  if (!hostingId) return [];
  const ofStep = new Map<SetupChatStep, SetupChat>();
  for (const chat of chats) {
    const isHere = chat.hostingId === hostingId && (!chat.siteId || chat.siteId === siteId);
    if (!isHere || !exists(chat.chatId)) continue;
    if (chat.siteId || !ofStep.get(chat.step)?.siteId) ofStep.set(chat.step, chat);
  }
  return SETUP_CHAT_STEPS.flatMap((step) => ofStep.get(step) ?? []);
}

/** Those of the hosting that belong to no website yet, and whose work is done. */
export const setupChatsToMove = (
  chats: readonly SetupChat[],
  { hostingId, siteId }: Scope,
  isDone: (chat: SetupChat) => boolean,
) =>
  hostingId && siteId
    ? chats.filter((chat) => chat.hostingId === hostingId && !chat.siteId && isDone(chat))
    : [];

export const withSetupChatSite = (
  chats: readonly SetupChat[],
  chatId: string,
  siteId: string,
): readonly SetupChat[] =>
  chats.map((chat) => (chat.chatId === chatId && !chat.siteId ? { ...chat, siteId } : chat));
