import { skillMessage } from '../../../content/index.ts';

/** Raised on the window when a conversation has got a first message to send. */
export const launchEvent = 'trellane:discovery-launch';

const key = (orgId: string, chatId: string) => `trellane:hosting-discovery:${orgId}:${chatId}`;

/** Leaves a first message for a conversation; it is sent as soon as that is on screen and can send. */
export function queueConversationLaunch(orgId: string, chatId: string, prompt: string) {
  sessionStorage.setItem(key(orgId, chatId), prompt);
  window.dispatchEvent(new Event(launchEvent));
}

export const queueDiscoveryLaunch = (orgId: string, chatId: string) =>
  queueConversationLaunch(orgId, chatId, skillMessage('brightfen-discover-websites'));

export const queuedLaunch = (orgId: string, chatId: string) =>
  sessionStorage.getItem(key(orgId, chatId)) ?? undefined;

export const forgetLaunch = (orgId: string, chatId: string) =>
  sessionStorage.removeItem(key(orgId, chatId));
