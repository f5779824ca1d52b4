import { replyRequests } from '../../shared/cloud/index.ts';
import { type CloudCall, tell } from '../cloud/call/index.ts';

/**
 * Tells the cloud that a reply is over which has not ended by itself: what it has begun there ends with it. One that does
 * not know yet which message it `answers` has begun nothing.
 */
export async function settleReply(
  api: CloudCall,
  reply: { orgId: string; chatId: string; answers?: string | null | undefined },
  canceled: boolean,
  limit?: { signal: AbortSignal },
): Promise<void> {
  const { orgId: org, chatId: chat, answers: message } = reply;
  if (!message) return;
  await tell(api, replyRequests.settleReply, { org, chat, message, body: { canceled } }, limit);
}
