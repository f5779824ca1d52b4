/** Calls `onSilent` when nothing was heard of for so long; `stop` disarms it for good. */
export function runtimeIdle(onSilent: () => void, milliseconds = 180_000) {
  let stopped = false;
  let timer = setTimeout(onSilent, milliseconds);
  return {
    touch() {
      if (stopped) return;
      clearTimeout(timer);
      timer = setTimeout(onSilent, milliseconds);
    },
    stop() {
      stopped = true;
      clearTimeout(timer);
    },
  };
}
