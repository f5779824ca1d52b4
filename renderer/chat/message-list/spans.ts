/** Messages from the first up to, but without, the end. */
export type Span = { first: number; end: number };

/** The same messages in order, each in one span, and none that isn't there. */
export function joinedSpans(spans: readonly Span[], count: number): Span[] {
  const inOrder = spans
    .map(({ first, end }) => ({ first: Math.max(0, first), end: Math.min(count, end) }))
    .filter(({ first, end }) => first < end)
    .sort((one, other) => one.first - other.first);
  const joined: Span[] = [];
  for (const span of inOrder) {
    const last = joined.at(-1);
    if (last && span.first <= last.end) last.end = Math.max(last.end, span.end);
    else joined.push(span);
  }
  return joined;
}

export const areSameSpans = (some: readonly Span[], others: readonly Span[]) =>
  some.length === others.length &&
  some.every(
    ({ first, end }, index) => first === others[index]?.first && end === others[index].end,
  );
