import {
  LONGEST_CONTENT,
  MAX_MESSAGE_BYTES,
  type NewMessage,
  REPLY_CUT,
} from '../../shared/cloud/index.ts';
import { beginningOf } from '../../shared/excerpt.ts';

/** A reply as the cloud takes it: one that is too long is cut, and says so at its end. */
export function fittingReply(message: NewMessage): NewMessage {
  let longest = LONGEST_CONTENT;
  let fitting = cutTo(longest, message);
  while (longest > REPLY_CUT.length && bytesOf(fitting) > MAX_MESSAGE_BYTES) {
    longest = Math.floor(longest / 2);
    fitting = cutTo(longest, message);
  }
  return fitting;
}

const bytesOf = (message: NewMessage) => Buffer.byteLength(JSON.stringify(message));

function cutTo(longest: number, message: NewMessage): NewMessage {
  const { content } = message;
  if (content.length <= longest) return message;
  const end = `\n\n${REPLY_CUT}`;
  return { ...message, content: beginningOf(content, longest - end.length) + end };
}
