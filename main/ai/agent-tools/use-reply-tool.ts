import { type AnswerOf, actionRequests, type InputOf } from '../../../shared/cloud/index.ts';
import { ask, type CloudCall } from '../../cloud/call/index.ts';

type Sent = InputOf<typeof actionRequests.useReplyTool>['body'];

/** Has the cloud do what a reply’s agent asks of its conversation’s project, in the name of that reply. */
export function useReplyTool(
  api: CloudCall,
  { orgId, chatId, incidentId }: { orgId: string; chatId: string; incidentId: string },
  body: Sent,
): Promise<AnswerOf<typeof actionRequests.useReplyTool>> {
  const place = { org: orgId, chat: chatId, message: incidentId };
  return ask(api, actionRequests.useReplyTool, { ...place, body });
}
