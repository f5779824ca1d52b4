/** Control characters, line and paragraph separators, and signs that turn the direction of text. */
const isForbidden = (code: number) =>
  code <= 0x1f ||
  (code >= 0x7f && code <= 0x9f) ||
  (code >= 0x2028 && code <= 0x202e) ||
  (code >= 0x2066 && code <= 0x2069);

/** One line of 1 to 100 UTF-16 units, spaces around it not counted. */
export function isValidTitle(text: string): boolean {
  const { length } = text.trim();
  if (length < 1 || length > 100) return false;
  return [...text].every((character) => !isForbidden(character.charCodeAt(0)));
}
