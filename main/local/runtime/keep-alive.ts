import { type Admit, LocalRuntimeAccessLost } from '../app/index.ts';

const EVERY = 20_000;
/** How many turns the right to go on may stay unconfirmed after the first that failed: 120 seconds. */
const MOST_TURNS = 6;

/**
 * Asks again and again for the right to go on, and tells once when it is lost or can't be confirmed any more.
 * Turns are counted and no time is measured, since a computer that sleeps asks nobody. Answers what ends the asking.
 */
export function keepConfirmed(admit: Admit, lost: () => void): () => void {
  let turnsSinceFailure: number | undefined;
  let isAsking = false;

  function end() {
    clearInterval(timer);
    lost();
  }
  function fail(error?: unknown) {
    turnsSinceFailure ??= 0;
    if (error instanceof LocalRuntimeAccessLost || turnsSinceFailure >= MOST_TURNS) end();
  }
  const timer = setInterval(() => {
    if (turnsSinceFailure !== undefined) turnsSinceFailure++;
    // Whoever is silent for a whole turn confirms nothing.
    if (isAsking) return fail();
    isAsking = true;
    admit()
      .then(() => {
        turnsSinceFailure = undefined;
      }, fail)
      .finally(() => {
        isAsking = false;
      });
  }, EVERY).unref();
  return () => clearInterval(timer);
}
