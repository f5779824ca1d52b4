/** The new value with the former one's own parts wherever nothing has changed: what shows these is not drawn anew. */
export function unchangedParts<Value>(former: Value, next: Value): Value {
  if (Object.is(former, next) || !isCompound(former) || !isCompound(next)) return next;
  const names = Object.keys(next);
  const parts = names.map((name) => unchangedParts(former[name], next[name]));
  const isSame =
    Array.isArray(former) === Array.isArray(next) &&
    Object.keys(former).length === names.length &&
    names.every((name, index) => name in former && Object.is(former[name], parts[index]));
  if (isSame) return former;
  return (
    Array.isArray(next)
      ? parts
      : Object.fromEntries(names.map((name, index) => [name, parts[index]]))
  ) as Value;
}

const isCompound = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null;
