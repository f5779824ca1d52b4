const SAME_PRESS = 500;

/** Makes one intention stop one reply, however the key or button is pressed. */
export function singlePress(now = () => performance.now()) {
  let last = Number.NEGATIVE_INFINITY;
  let expectsNext = false;
  return {
    /** Whether the press counts. */
    first() {
      if (now() - last < SAME_PRESS) return false;
      last = now();
      expectsNext = true;
      return true;
    },
    /** A reply began. Right after a stop, late presses still belong to the one before. */
    started() {
      if (expectsNext) last = now();
      expectsNext = false;
    },
    /** Nothing took over from the stopped reply. */
    settled() {
      expectsNext = false;
    },
  };
}
