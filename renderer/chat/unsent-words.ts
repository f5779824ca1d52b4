import { keepWords, keptName, keptWords } from '../window/index.ts';
import { joined, type Written } from './composer/composer.ts';

/** Typing must not wait for the storage. */
const PAUSE = 300;

type UnsentWords = {
  /** Changes when a new conversation is saved itself. */
  key: () => string;
  /** What the person wrote and the cloud does not have. */
  read: () => Written;
  /** Each tells when the words may have changed. */
  sources: readonly { subscribe: (listener: () => void) => () => void }[];
};

/** Keeps words for the next time, also after the app has been quit. The answered function ends it. */
export function keepUnsentWords({ key, read, sources }: UnsentWords): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let stored: { name: string; text: string; pictures: string } | undefined;
  function store() {
    clearTimeout(timer);
    timer = undefined;
    const name = key();
    const { text, images } = read();
    const pictures = images.map(({ id }) => id).join();
    // A running reply tells of itself many times a second.
    if (stored?.name === name && stored.text === text && stored.pictures === pictures) return;
    if (stored && stored.name !== name) remove(stored.name);
    // Pictures may be too large to be kept. Words come first.
    if (stored?.pictures !== pictures) keepWords(picturesOf(name), '');
    keepWords(name, text);
    if (stored?.name !== name || stored.pictures !== pictures)
      keepWords(picturesOf(name), images.length ? JSON.stringify(images) : '');
    stored = { name, text, pictures };
  }
  const storeSoon = () => {
    timer ??= setTimeout(store, PAUSE);
  };
  const endings = sources.map(({ subscribe }) => subscribe(storeSoon));
  window.addEventListener('pagehide', store);
  return () => {
    for (const end of endings) end();
    window.removeEventListener('pagehide', store);
    store();
  };
}

export function unsentWords(name: string): Written {
  const pictures = keptWords(picturesOf(name));
  return { text: keptWords(name), images: pictures ? JSON.parse(pictures) : [] };
}

/** Puts the words of one place behind those of another. */
export function moveUnsentWords(from: string, to: string) {
  const { text, images } = joined([unsentWords(to), unsentWords(from)]);
  remove(from);
  keepWords(to, text);
  keepWords(picturesOf(to), images.length ? JSON.stringify(images) : '');
}

/** The name under which a conversation's words are kept. */
export const unsentKey = (personId: string, orgId: string, conversation: string) =>
  keptName(personId, `${orgId}:${conversation}`);

/** The name under which the words of closed new conversations wait for the website's next one. */
export const waitingKey = (personId: string, orgId: string, siteId = 'general') =>
  unsentKey(personId, orgId, `next:${siteId}`);

const picturesOf = (name: string) => `${name}:pictures`;

function remove(name: string) {
  keepWords(name, '');
  keepWords(picturesOf(name), '');
}
