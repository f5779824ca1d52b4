import type { ChatImage } from '../../shared/cloud/index.ts';
import { keepTogether, keepWords, keptName, keptWords } from '../window/index.ts';
import { joined, type Written } from './composer/composer.ts';
import { besides } from './saved-thread.ts';
import type { ThreadMessage } from './thread/messages.ts';

/** Typing must not wait for the storage. */
const PAUSE = 300;

type Source = { subscribe: (listener: () => void) => () => void };

type UnsentWords = {
  /** Changes when a new conversation is saved itself. */
  key: () => string;
  /** Pictures are large: each is written once, wherever its message goes. */
  pictureName: (image: ChatImage) => string;
  /** What the person wrote and the cloud has not been given. */
  read: () => Written;
  /** What is on its way to the cloud, and may arrive without this window hearing of it. */
  onTheWay: () => readonly (Written & { id: string })[];
  /** Each tells when the words may have changed. */
  sources: readonly Source[];
  /** Tells when the cloud is given some of them, and when it has taken them. */
  handovers: Source;
  /** Pictures are there that will not outlast the window. */
  onUnkept: () => void;
};

/** Messages as they lie on the disk, with the names of their pictures. */
type Sent = Kept & { id: string };

/** Keeps words for the next time, also after the app has been quit. The answered function ends it. */
export function keepUnsentWords(words: UnsentWords): () => void {
  const { key, pictureName, read, onTheWay, sources, handovers, onUnkept } = words;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let name = key();
  let pictures: ReadonlySet<string> = new Set(keptPictures(name));
  function store() {
    clearTimeout(timer);
    timer = undefined;
    const before = name;
    name = key();
    const { text, images } = read();
    const messages = onTheWay();
    const sent = messages.map((message) => ({
      id: message.id,
      text: message.text,
      images: message.images.map(pictureName),
    }));
    void keepTogether([
      ...(before === name ? [] : emptied(before)),
      ...filled(name, { text, images: images.map(pictureName) }, sent),
    ]);
    const left = new Set(pictures);
    const all = [...messages.flatMap((message) => message.images), ...images];
    for (const image of all)
      if (!left.delete(pictureName(image)))
        void keepWords(pictureName(image), JSON.stringify(image)).then(
          (isKept) => isKept || onUnkept(),
        );
    void keepTogether([...left].map((picture) => [picture, '']));
    pictures = new Set(all.map(pictureName));
  }
  const storeSoon = () => {
    timer ??= setTimeout(store, PAUSE);
  };
  const endings = [
    ...sources.map(({ subscribe }) => subscribe(storeSoon)),
    handovers.subscribe(store),
  ];
  // Some of what was kept may have arrived before the app was ended.
  store();
  // Ahead of the window's own look at what the disk does not have yet.
  window.addEventListener('pagehide', store, true);
  return () => {
    for (const end of endings) end();
    window.removeEventListener('pagehide', store, true);
    store();
  };
}

/** What was written in a place, but for the messages that have arrived all the same. */
export function unsentWords(name: string, saved: readonly ThreadMessage[] = []): Written {
  const lost = listIn<Sent>(sentOf(name)).map((message) => {
    const words = withPictures(message);
    const arrived = saved.find(({ id }) => id === message.id);
    return arrived ? besides(arrived, words) : words;
  });
  return joined([...lost, withPictures(writtenIn(name))]);
}

/** The id of the last message that was on its way to the cloud when the words were kept. */
export const lastOnTheWay = (name: string) => listIn<Sent>(sentOf(name)).at(-1)?.id;

/** Puts the words of one place behind those of another. */
export function moveUnsentWords(from: string, to: string) {
  const all = [to, from].flatMap((name) => [...listIn<Sent>(sentOf(name)), writtenIn(name)]);
  void keepTogether([...emptied(from), ...filled(to, joined<string>(all), [])]);
}

/** The name under which a conversation's words are kept. */
export const unsentKey = (personId: string, orgId: string, conversation: string) =>
  keptName(personId, `${orgId}:${conversation}`);

/** Where the words of conversations that are gone or were never begun wait for the website's next one. */
export const waitingPlace = (siteId = 'general') => `next:${siteId}`;

/** The name under which they are kept there. */
export const waitingKey = (personId: string, orgId: string, siteId?: string) =>
  unsentKey(personId, orgId, waitingPlace(siteId));

const picturesOf = (name: string) => `${name}:pictures`;
const sentOf = (name: string) => `${name}:sent`;

type Kept = Written<string>;

const filled = (name: string, { text, images }: Kept, sent: readonly Sent[]) =>
  [
    [name, text],
    [picturesOf(name), images.length ? JSON.stringify(images) : ''],
    [sentOf(name), sent.length ? JSON.stringify(sent) : ''],
  ] as const;
const emptied = (name: string) => filled(name, { text: '', images: [] }, []);

const listIn = <Item>(name: string): Item[] => JSON.parse(keptWords(name) || '[]');
const writtenIn = (name: string): Kept => ({
  text: keptWords(name),
  images: listIn<string>(picturesOf(name)),
});

const keptPictures = (name: string) =>
  [...listIn<Sent>(sentOf(name)), writtenIn(name)].flatMap(({ images }) => images);

const withPictures = ({ text, images }: Kept): Written => ({
  text,
  images: images.flatMap(pictureIn),
});

/** The app may have been ended before a picture was written. */
function pictureIn(picture: string): ChatImage[] {
  const text = keptWords(picture);
  return text ? [JSON.parse(text)] : [];
}
