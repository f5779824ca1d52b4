/** So long without a key, and a person has come to the end of a thought. */
const PAUSE = 1500;
const FIELDS = 'input, textarea, [contenteditable]';

let lastKey = Number.NEGATIVE_INFINITY;

/** Notes when the person types, until the answered function is called. */
export function noticeTyping() {
  const notice = ({ target }: KeyboardEvent) => {
    if (target instanceof Element && target.matches(FIELDS)) lastKey = performance.now();
  };
  // Terminals let no key pass further down.
  window.addEventListener('keydown', notice, true);
  return () => window.removeEventListener('keydown', notice, true);
}

/** Ends once the person pauses: what opens by itself would take the words that they are typing. */
export async function pauseInTyping() {
  for (;;) {
    const remaining = lastKey + PAUSE - performance.now();
    if (remaining <= 0) return;
    await new Promise((resolve) => setTimeout(resolve, remaining));
  }
}
