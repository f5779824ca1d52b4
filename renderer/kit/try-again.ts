import { useState } from 'react';

/** As long as a press on the button can be seen at least: without a connection it fails at once. */
const SEEN = 300;

/** What a button "Try again" does, and whether it is doing it. */
export function useTryAgain(work: () => unknown) {
  const [isTrying, setTrying] = useState(false);
  async function tryAgain() {
    setTrying(true);
    await Promise.allSettled([work(), new Promise((resolve) => setTimeout(resolve, SEEN))]);
    setTrying(false);
  }
  return { isTrying, tryAgain };
}
