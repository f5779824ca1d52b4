/** So long without a key, and a person has come to the end of a thought. */
const PAUSE = 1500;
const FIELDS = 'input, textarea, [contenteditable]';
const TEXT_TYPES = ['text', 'email', 'url', 'tel', 'number', 'password'];
const LOOK_EVERY = 250;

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

/** Ends once the focused field holds no words that would be left behind, or `isWanted` says that nobody waits any more. */
export async function untilNothingIsWritten(isWanted: () => boolean) {
  for (;;) {
    await pauseInTyping();
    if (!isWanted() || !isWriting()) return;
    await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY));
  }
}

/**
 * Gives the focus to what gets ready or changes by itself. Whoever has the cursor in a field elsewhere keeps it: what they
 * type or paste next, perhaps a password, is meant for that field.
 */
export function offerFocus(place: { focus(): void } | null) {
  const focused = document.activeElement;
  const isInField =
    focused?.matches(FIELDS) && focused.checkVisibility({ visibilityProperty: true });
  if (!isInField) place?.focus();
}

function isWriting() {
  const field = document.activeElement;
  if (field instanceof HTMLTextAreaElement) return field.value.trim() !== '';
  if (field instanceof HTMLInputElement)
    return TEXT_TYPES.includes(field.type) && field.value.trim() !== '';
  return field?.matches('[contenteditable]') === true && field.textContent?.trim() !== '';
}
