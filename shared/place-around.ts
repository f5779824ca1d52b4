/**
 * Of each path the innermost of these places that holds it, or is it. Sorted beforehand, as a hacked website’s server can name
 * hundreds of thousands of both, and comparing each with all would take minutes.
 */
export function placeAround(
  paths: readonly string[],
  places: readonly string[],
): Map<string, string> {
  const known = [
    ...places.map((place) => ({ at: `${place}/`, isPlace: true })),
    ...paths.map((path) => ({ at: `${path}/`, isPlace: false })),
  ].sort((one, other) => (one.at < other.at ? -1 : Number(one.at > other.at)));
  const around = new Map<string, string>();
  const open: string[] = [];
  for (const { at, isPlace } of known) {
    while (open.length && !at.startsWith(open.at(-1) ?? '')) open.pop();
    if (isPlace) open.push(at);
    else if (open.length) around.set(at.slice(0, -1), (open.at(-1) ?? '').slice(0, -1));
  }
  return around;
}
