/** Control signs, all spaces but the plain one, and whatever else takes no room or turns the text around. */
const BLANK = /[^\P{C}\n\t]|[^\P{Z} ]|\p{Default_Ignorable_Code_Point}|[\u2800\uFFFC]/u.source;
/** The same, and accents in such heaps that they cover other lines. */
const UNSEEN = new RegExp(`${BLANK}|(?<=\\p{M}{2})\\p{M}`, 'gu');

const EMPTY_LINES = new RegExp(`\\n(?:(?:[ \\t]|${BLANK})*\\n){2,}`, 'gu');
/** Of blanks that no page draws together, as it does plain spaces. */
const LONG_GAP = new RegExp(`(?:${BLANK})(?:[ \\t]*(?:${BLANK})){19,}`, 'gu');
const LARGE_GAP = new RegExp(`(?:\\n(?:[ \\t]|${BLANK})*){16}|(?:(?:${BLANK})[ \\t]*){400}`, 'u');

/**
 * Letters that take no room, of which only some flags are made, or signs by which people read the parts of a line from its
 * end. An AI reads all of them as they are written.
 */
export const hasUnseenLetters = (text: string) =>
  /[\u{E0000}-\u{E0FFF}\u061C\u200F\u202B\u202E\u2067]/u.test(text);

/** All of those but in flags, and in names that are written with a rare form of a letter. */
const HIDDEN_LETTERS =
  /(?<!\u{1F3F4}[\u{E0020}-\u{E007F}]{0,6})[\u{E0000}-\u{E00FF}]|(?<=[\u{E0100}-\u{E0FFF}])[\u{E0100}-\u{E0FFF}]/gu;

/** What a person tells an AI, who may have copied it from somebody else: what they don't see there they don't say. */
export const saidText = (text: string) => text.replace(HIDDEN_LETTERS, '');

/** The text with every sign in it that one can't see, as its number. */
export const visibleText = (text: string) =>
  text.replace(
    UNSEEN,
    (sign) => `⟨U+${sign.codePointAt(0)?.toString(16).toUpperCase().padStart(4, '0')}⟩`,
  );

/** Whether people scroll past a part of it without a look, where its blank lines have to stay. */
export const hasLargeGap = (text: string) => LARGE_GAP.test(text);

/** A text as it was written, but for letters that only an AI would read there. */
export const exactText = (text: string) => (hasUnseenLetters(text) ? visibleText(text) : text);

/**
 * A text in which people read what an AI gets, and approve it by that: also without larger gaps, as below a screenful of
 * nothing nobody looks for more.
 */
export const readText = (text: string) => withoutGaps(exactText(text));

export const withoutGaps = (text: string) =>
  text.replace(EMPTY_LINES, '\n\n').replace(LONG_GAP, ' ');
