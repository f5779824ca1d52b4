/**
 * Control signs, all spaces but the plain one, whatever else takes no room or turns the text around, and accents in such
 * heaps that they cover other lines.
 */
const UNSEEN =
  /[^\P{C}\n\t]|[^\P{Z} ]|\p{Default_Ignorable_Code_Point}|[\u2800\uFFFC]|(?<=\p{M}{2})\p{M}/gu;

/**
 * Letters that take no room, of which only some flags are made, or signs by which people read the parts of a line from its
 * end. An AI reads all of them as they are written.
 */
export const hasUnseenLetters = (text: string) =>
  /[\u{E0000}-\u{E0FFF}\u061C\u200F\u202B\u202E\u2067]/u.test(text);

/** The text with every sign in it that one can't see, as its number. */
export const visibleText = (text: string) =>
  text.replace(
    UNSEEN,
    (sign) => `⟨U+${sign.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}⟩`,
  );

/** A text in which people read what an AI gets: with such letters in it as the AI reads it, and else as it is. */
export const readText = (text: string) => (hasUnseenLetters(text) ? visibleText(text) : text);
