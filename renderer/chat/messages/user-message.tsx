/*
 * Renders one message of the person's side of a conversation: author, images, text and a delivery
 * note. A text that displayedSkillMessage recognises appears in that function's words and under
 * the app's name instead of "you".
 */
import { memo } from 'react';
import { useT } from '../../language/index.ts';
import { displayedSkillMessage } from '../launch/skill-openings.ts';
import type { UserMessage } from '../thread/messages.ts';
import { MessageImages } from './message-images.tsx';

export const UserMessageView = memo(({ message }: { message: UserMessage }) => {
  const t = useT();
  // A message that names its author is not looked up, so its text appears as it was written.
  const opening = message.author ? undefined : displayedSkillMessage(message.text);
  const author = message.author ?? (opening === undefined ? t('chat.ChatPanelYou') : 'Trellane');
  return (
    <article className="user-message" data-message={message.id} tabIndex={-1}>
      <h2 className="message-author">{author}</h2>
      <MessageImages images={message.images} savedImages={message.savedImages} />
      {message.text && <p className="whitespace-pre-wrap">{opening ?? message.text}</p>}
      {message.delivery && <p className="text-faint text-small">{message.delivery}</p>}
    </article>
  );
});
