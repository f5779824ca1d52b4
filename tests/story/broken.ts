/** Something that must always be true, and is not. */
export class Broken extends Error {
  readonly truth: string;

  constructor(truth: string, seen: string) {
    super(`${truth}\n  ${seen}`);
    this.truth = truth;
  }
}
