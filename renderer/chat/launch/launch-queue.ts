import { skillMessage } from '../../../content/index.ts';
import { type Chat, chatRequests } from '../../../shared/cloud/index.ts';
import { ask, transientApiError } from '../../cloud/index.ts';

/** Raised on the window when a conversation has got a first message to send. */
export const launchEvent = 'trellane:discovery-launch';

const key = (orgId: string, chatId: string) => `trellane:hosting-discovery:${orgId}:${chatId}`;

/** Leaves a first message for a conversation; it is sent as soon as that is on screen and can send. */
export function queueConversationLaunch(orgId: string, chatId: string, prompt: string) {
  sessionStorage.setItem(key(orgId, chatId), prompt);
  window.dispatchEvent(new Event(launchEvent));
}

/** Of conversations that were asked for and not answered yet. */
const asked = new Map<string, string>();

/** Makes a conversation that begins with this message: one, also when it is asked for again after a lost answer. */
export async function launchConversation(
  org: string,
  about: { title: string; siteId: string | null; hostingId?: string },
  prompt: string,
): Promise<Chat> {
  const key = JSON.stringify([org, about, prompt]);
  const requestId = asked.get(key) ?? crypto.randomUUID();
  asked.set(key, requestId);
  try {
    const chat = await ask(chatRequests.create, { org, body: { ...about, requestId } });
    asked.delete(key);
    queueConversationLaunch(org, chat.id, prompt);
    return chat;
  } catch (failure) {
    if (!transientApiError(failure)) asked.delete(key);
    throw failure;
  }
}

export const queueDiscoveryLaunch = (orgId: string, chatId: string) =>
  queueConversationLaunch(orgId, chatId, skillMessage('brightfen-discover-websites'));

export const queuedLaunch = (orgId: string, chatId: string) =>
  sessionStorage.getItem(key(orgId, chatId)) ?? undefined;

export const forgetLaunch = (orgId: string, chatId: string) =>
  sessionStorage.removeItem(key(orgId, chatId));
