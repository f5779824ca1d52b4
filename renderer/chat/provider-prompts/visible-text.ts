/**
 * Control signs, all spaces but the plain one, whatever else takes no room or turns the text around, and accents in such
 * heaps that they cover other lines.
 */
const UNSEEN =
  /[^\P{C}\n\t]|[^\P{Z} ]|\p{Default_Ignorable_Code_Point}|[\u2800\uFFFC]|(?<=\p{M}{2})\p{M}/gu;

/** The text with every sign in it that one can't see, as its number. */
export const visibleText = (text: string) =>
  text.replace(
    UNSEEN,
    (sign) => `⟨U+${sign.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}⟩`,
  );
