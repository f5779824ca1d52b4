/** The one choice that a run may have open for the person. */
export function createChoice(stopped: string) {
  let pending: { choices: readonly string[]; resolve: (chosen: string) => void } | undefined;
  const forget = () => {
    pending = undefined;
  };

  return {
    forget,

    select(choices: readonly string[], signal: AbortSignal): Promise<string> {
      return new Promise((resolve, reject) => {
        const stop = () => {
          forget();
          reject(new Error(stopped));
        };
        if (signal.aborted) return stop();
        signal.addEventListener('abort', stop, { once: true });
        pending = {
          choices,
          resolve(chosen) {
            signal.removeEventListener('abort', stop);
            resolve(chosen);
          },
        };
      });
    },

    /** Answers the open choice; anything that it does not offer leaves it open. */
    take(chosen: string): boolean {
      if (!pending?.choices.includes(chosen)) return false;
      const { resolve } = pending;
      forget();
      resolve(chosen);
      return true;
    },
  };
}
