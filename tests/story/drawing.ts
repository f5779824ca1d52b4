/**
 * Draws by lot, the same each time for the same words. Each thing has a lot of its own by its name: a choice stays as it
 * was when others are there or gone, so that a story goes on alike without some of its steps.
 */
export class Drawing {
  readonly #words: string;

  constructor(...words: readonly (string | number)[]) {
    this.#words = words.join(' ');
  }

  /** For something else that is drawn beside it. */
  of(...words: readonly (string | number)[]) {
    return new Drawing(this.#words, ...words);
  }

  /** From 0 to 1. */
  lot(name = ''): number {
    let hash = 0x811c9dc5;
    for (const sign of `${this.#words} ${name}`)
      hash = Math.imul(hash ^ (sign.codePointAt(0) ?? 0), 0x01000193);
    for (const [shift, factor] of [
      [16, 0x85ebca6b],
      [13, 0xc2b2ae35],
    ] as const)
      hash = Math.imul(hash ^ (hash >>> shift), factor);
    return ((hash ^ (hash >>> 16)) >>> 0) / 2 ** 32;
  }

  /** One that weighs twice as much is drawn twice as often. */
  one<Item extends { name: string }>(
    items: readonly Item[],
    weightOf: (item: Item) => number = () => 1,
  ): Item | undefined {
    const late = (item: Item) =>
      -Math.log(this.lot(item.name) || Number.MIN_VALUE) / weightOf(item);
    return items.toSorted((one, other) => late(one) - late(other))[0];
  }
}
