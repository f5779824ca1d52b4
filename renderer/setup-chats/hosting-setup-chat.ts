import type { Chat, Hosting } from '../../shared/cloud/index.ts';
import { type HostingFamily, providerOf } from '../../shared/hosting-providers.ts';
import { launchConversation } from '../chat/index.tsx';
import { startsInConversation, thisComputer, wayToConnect } from '../this-computer/index.ts';

interface HostingChat {
  userId: string;
  orgId: string;
  hosting: Pick<Hosting, 'id' | 'provider'>;
  /** Those that the person has in the workspace. */
  chats: readonly Chat[];
  /** The person wants one more website of a connected account. Their former conversation has ended with its own. */
  isAnother?: boolean;
}

const LED =
  'The app starts the scoped run in this setup chat. Guide my sign-in, approval or choice from the checkpoints. Do not start a second run or ask for credentials.';
/** What an agent is told of the way by which a hosting is connected. */
const ROUTES = {
  token: LED,
  browser: LED,
  conversation:
    'Lead this connection in this chat. Always check both owned and delegated accounts, then verify access to the selected WordPress website.',
  'by-hand':
    'Guide me through the supported connection and explain any step that needs my sign-in, approval or choice. Never ask for a password or token in the chat.',
};
/** Where a provider has more to say. */
const OWN_ROUTES: Partial<Record<HostingFamily, string>> = {
  cloudways:
    'Run the Cloudways provider guide in this hosting chat. The app starts one Browser Bridge run for a limited API token in my normal browser. Use its checkpoints and the selected application to report API authorization and website access separately. Keep credentials out of chat.',
  'adm-tools':
    'If this hosting already has ADM Tools access, use the admitted recheck operation. If it needs authorization, say in one short line that I press Connect ADM Tools in this hosting’s Connection settings and sign in there, and that no token belongs in chat.',
};

const ANOTHER =
  ' The account has a connected website already: connect another one, and ask me which.';

const WITHOUT_EXTENSION =
  'The Browser Bridge extension can’t run on this computer, and nothing here needs it: take the guide for any other server.';

/** New conversations in which the app's own run begins by itself, once they are shown. */
const starting = new Set<string>();

/** True once for a conversation whose run is to begin. */
export const consumeHostingSetupStart = (chatId: string) => starting.delete(chatId);

interface Person {
  userId: string;
  orgId: string;
}

const keyOf = ({ userId, orgId }: Person) => `trellane:hosting-setup:${userId}:${orgId}:`;

/** The hosting that a conversation helps to connect, if any. */
export const hostingForSetupChat = (person: Person, chatId: string) =>
  localStorage.getItem(`${keyOf(person)}chat:${chatId}`) ?? undefined;

/** The conversation that a hosting has for its connection, if any. */
export const savedHostingSetupChat = (person: Person, hostingId: string) =>
  localStorage.getItem(`${keyOf(person)}hosting:${hostingId}`) ?? undefined;

/** What is being opened now: two screens that ask at once get the same conversation. */
const opening = new Map<string, Promise<string>>();

/** The conversation in which the person's AI helps to connect a hosting; answers its id. */
export function openHostingSetupChat(asked: HostingChat): Promise<string> {
  const key = `${keyOf(asked)}hosting:${asked.hosting.id}`;
  const known = opening.get(key);
  if (known) return known;
  const opened = open(asked, key).finally(() => opening.delete(key));
  opening.set(key, opened);
  return opened;
}

async function open(asked: HostingChat, key: string) {
  const { orgId, hosting, chats, isAnother } = asked;
  const saved = localStorage.getItem(key);
  if (!isAnother && saved && chats.some(({ id, site_id }) => id === saved && !site_id))
    return saved;
  const { id, provider } = hosting;
  const { name, family } = providerOf(provider);
  const route = thisComputer().hasExtension
    ? (OWN_ROUTES[family] ?? ROUTES[wayToConnect(provider)])
    : `${ROUTES['by-hand']} ${WITHOUT_EXTENSION}`;
  const chat = await launchConversation(
    orgId,
    { title: `Connect ${name}`, siteId: null, hostingId: id },
    `Help me connect ${name} for hosting ${id}. Read brightfen-add-hosting and use this exact hosting. ${route}${isAnother ? ANOTHER : ''}`,
  );
  localStorage.setItem(key, chat.id);
  localStorage.setItem(`${keyOf(asked)}chat:${chat.id}`, id);
  if (startsInConversation(provider)) starting.add(chat.id);
  return chat.id;
}
