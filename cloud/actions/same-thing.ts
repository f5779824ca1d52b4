/** The same, whatever its spelling. */
export const subjectOf = (title: string) =>
  title
    .toLowerCase()
    .replace(/[^\p{L}\p{N}.]+/gu, ' ')
    .trim();

/** A number without a dot is one only where an update leads to it: elsewhere it counts or names something. */
const VERSION = /\d+(?:\.\d+)+|(?<=\s(?:to|до)\s+v?)\d+(?=\s*(?:$|[,;(]|(?:and|та|і)\s))/gi;

const LEADS_TO_VERSION = /\s(?:to|до)\s+v?\d/i;

const versionsIn = (title: string) => (title.match(VERSION) ?? []).sort(inOrder).reverse();
const inOrder = (one: string, other: string) => one.localeCompare(other, 'en', { numeric: true });

/** Of two Actions about the same thing: whether the first one leads to a newer version of it, in whatever words. */
export function isNewer(title: string, other: string): boolean {
  const others = versionsIn(other);
  return versionsIn(title).some((version, at) => inOrder(version, others[at] ?? version) > 0);
}

/** Whether titles alone show that the first one repeats the other, or updates the same to a newer version. */
export function isSameByName(title: string, other: string): boolean {
  if (subjectOf(title) === subjectOf(other)) return true;
  // A chapter 4.2 repeats no chapter 4.1.
  if (!LEADS_TO_VERSION.test(title)) return false;
  const withoutVersions = (text: string) => subjectOf(text.replace(VERSION, ''));
  return withoutVersions(title) === withoutVersions(other) && isNewer(title, other);
}
