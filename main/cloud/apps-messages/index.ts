import { chatRequests } from '../../../shared/cloud/index.ts';
import { type CloudCall, tell } from '../call/index.ts';

/** What the app has written in a person’s name since it was started. */
const written = new Set<string>();

/** Whether no person has said it, also where one has it answered once more. */
export const isAppsMessage = (id: string) => written.has(id);

/** Writes a message for an AI to answer, which stands among the person’s own. The same id again changes nothing. */
export async function writeAsApp(
  api: CloudCall,
  { orgId, chatId }: { orgId: string; chatId: string },
  { id, content }: { id: string; content: string },
): Promise<void> {
  written.add(id);
  await tell(api, chatRequests.saveMessage, {
    org: orgId,
    chat: chatId,
    body: { id, role: 'user', content, images: [], provider: null, status: 'complete' },
  });
}
