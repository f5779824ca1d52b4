const PREFIX = 'trellane:unsent:';
/** Typing must not wait for the storage. */
const PAUSE = 300;

type UnsentWords = {
  /** Changes when a new conversation is saved itself. */
  key: () => string;
  read: () => string;
  /** Each tells when the words may have changed. */
  sources: readonly { subscribe: (listener: () => void) => () => void }[];
};

/** Keeps words for a page that is loaded again, until the answered function ends it and forgets them. */
export function keepUnsentWords({ key, read, sources }: UnsentWords): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stored: { name: string; words: string } | undefined;
  function store(words: string) {
    timer = undefined;
    const name = key();
    // A running reply tells of itself many times a second.
    if (words === stored?.words && name === stored.name) return;
    if (stored && name !== stored.name) sessionStorage.removeItem(stored.name);
    stored = { name, words };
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

/** The name under which a conversation's words are kept. */
export const unsentKey = (orgId: string, conversation: string) =>
  `${PREFIX}${orgId}:${conversation}`;

/** Also those of conversations that nobody has opened since the page was loaded: the next person may. */
export function forgetAllUnsentWords() {
  for (const name of Object.keys(sessionStorage))
    if (name.startsWith(PREFIX)) sessionStorage.removeItem(name);
}
