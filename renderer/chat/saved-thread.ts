import { chatRequests, filled, HAND_OFF, type SavedMessage } from '../../shared/cloud/index.ts';
import { t } from '../language/index.ts';
import { behind, type Written } from './composer/composer.ts';
import { displayedSkillMessage } from './launch/skill-openings.ts';
import type { ReplyStatus, ThreadMessage } from './thread/messages.ts';

/** The messages of a conversation as the cloud keeps them, for its thread. */
export const savedThread = (
  orgId: string,
  chatId: string,
  messages: readonly SavedMessage[],
): ThreadMessage[] =>
  messages.map((message) => {
    const { id, role, content, images, status, tool_activity, handed_on_from, by_other } = message;
    const savedImages = savedImagesOf({ org: orgId, chat: chatId, message: id }, images ?? []);
    if (role === 'assistant')
      return {
        role,
        id,
        text: handed_on_from ? content.slice(HAND_OFF.length).trimStart() : content,
        ...(handed_on_from && { handedOnFrom: handed_on_from }),
        savedImages,
        activity: tool_activity ?? [],
        status: statuses[status],
      };
    if (by_other)
      return {
        role,
        id,
        text: content,
        savedImages,
        images: [],
        author: t('chat.ChatPanelTeammate'),
      };
    const opening = savedImages.length === 0 ? displayedSkillMessage(content) : undefined;
    return {
      role,
      id,
      text: opening ?? content,
      savedImages,
      images: [],
      ...(opening !== undefined && { author: 'Trellane' }),
    };
  });

/**
 * What has not arrived with the saved message: what stands behind it is the next one, and what was changed is another one
 * as a whole.
 */
export function besides({ text, savedImages }: ThreadMessage, written: Written): Written {
  const images = written.images.filter(
    ({ id }) => !savedImages.some(({ path }) => path.endsWith(id)),
  );
  const isSame = [written.text, displayedSkillMessage(written.text)].includes(text);
  if (isSame) return images.length ? written : { text: '', images };
  const rest = text ? behind(text, written.text) : undefined;
  const hasAllImages = written.images.length - images.length === savedImages.length;
  return rest !== undefined && hasAllImages ? { text: rest, images } : written;
}

/** Where the pictures of a saved message are read. */
export const savedImagesOf = (
  message: { org: string; chat: string; message: string },
  images: readonly { id: string; name: string }[],
) =>
  images.map(({ id, name }) => ({
    name,
    path: filled(chatRequests.image, { ...message, image: id }).path,
  }));

export const statuses: Record<SavedMessage['status'], ReplyStatus> = {
  complete: { kind: 'complete' },
  canceled: { kind: 'stopped' },
  failed: { kind: 'failed' },
};
