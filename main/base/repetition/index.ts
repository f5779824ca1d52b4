/** Calls the work again and again, each time after a longer pause, until it has come to its end. */
export function createRepetition(pauses: { first: number; longest: number }, work: () => unknown) {
  let next: NodeJS.Timeout | undefined;
  let pause = pauses.first;
  return {
    again() {
      next ??= setTimeout(() => {
        next = undefined;
        work();
      }, pause).unref();
      pause = Math.min(pause * 2, pauses.longest);
    },
    /** The next pause is a short one. */
    ended() {
      pause = pauses.first;
    },
    stop() {
      clearTimeout(next);
      next = undefined;
      pause = pauses.first;
    },
  };
}
