const KEPT = 45_000;
const MOST = 60;
/** Seconds after which a speed means something. */
const FIRST_ESTIMATE = 4;

/** How fast something has grown lately, for the time that the rest of it takes. */
export class Pace {
  #samples: { at: number; done: number }[] = [];

  /** In seconds; nothing while nobody can tell. */
  timeLeft(done: number, total: number | null | undefined, now = Date.now()): number | null {
    const samples = this.#samples;
    // It has begun anew.
    if (done < (samples.at(-1)?.done ?? 0)) samples.length = 0;
    samples.push({ at: now, done });
    while (samples.length > MOST || now - (samples[0]?.at ?? now) > KEPT) samples.shift();
    const [first] = samples;
    if (!first || !total || done >= total) return null;
    const elapsed = (now - first.at) / 1000;
    const gained = done - first.done;
    if (elapsed < FIRST_ESTIMATE || gained <= 0) return null;
    return Math.max(1, Math.ceil((total - done) / (gained / elapsed)));
  }
}
