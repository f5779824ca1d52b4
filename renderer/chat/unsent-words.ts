/** Typing must not wait for the storage. */
const PAUSE = 300;

type UnsentWords = {
  /** Nothing while the conversation is not saved itself. */
  key: () => string | undefined;
  read: () => string;
  /** Each tells when the words may have changed. */
  sources: readonly { subscribe: (listener: () => void) => () => void }[];
};

/** Keeps words for a page that is loaded again, until the answered function ends it and forgets them. */
export function keepUnsentWords({ key, read, sources }: UnsentWords): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stored: string | undefined;
  function store(words: string) {
    timer = undefined;
    const name = key();
    // A running reply tells of itself many times a second.
    if (!name || words === stored) return;
    stored = words;
    try {
      if (words) sessionStorage.setItem(name, words);
      else sessionStorage.removeItem(name);
    } catch {
      // Too long to be kept: the words are only on the screen.
    }
  }
  const storeSoon = () => {
    timer ??= setTimeout(() => store(read()), PAUSE);
  };
  const endings = sources.map(({ subscribe }) => subscribe(storeSoon));
  return () => {
    for (const end of endings) end();
    clearTimeout(timer);
    store('');
  };
}
