import { accountRequests } from '../../../shared/cloud/index.ts';
import { ask } from '../../cloud/index.ts';
import { t } from '../../language/index.ts';
import { appActionEvent } from '../../window/index.ts';
import { queueDiscoveryLaunch } from './launch-queue.ts';

interface BegunExploration {
  runId?: string | undefined;
  chatId?: string | undefined;
}

/** Leaves an exploration's first message in its conversation, and shows that, unless the screen has it beside itself. */
export async function openHostingDiscovery(
  orgId: string,
  { runId, chatId }: BegunExploration,
  inline = false,
) {
  if (!runId || !chatId) return;
  queueDiscoveryLaunch(orgId, chatId);
  if (inline) return;
  const { user } = await ask(accountRequests.me, {});
  if (!user) throw new Error(t('websites.hostingdiscoverySignInAgainToOpenThe'));
  const detail = { kind: 'chat-open', actorId: user.id, orgId, chat: { id: chatId } };
  window.dispatchEvent(new CustomEvent(appActionEvent, { detail }));
}
