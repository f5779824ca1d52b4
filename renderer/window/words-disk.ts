const DATABASE = 'trellane-words';
const STORE = 'words';
const TAKEN = 'taken';
/** What a page had still to write when it went. */
const LEFT = 'trellane:left:';

/** Two tabs of one browser may each hold words of the same place. */
type Kept = {
  name: string;
  tab: string;
  /** Empty where nothing is left of words that another tab had. */
  text: string;
  at: number;
  /** What it was written in the place of. */
  former?: Version | undefined;
};
type Version = { tab: string; at: number };
type Left = { at: number; words: [name: string, text: string, former?: Version][] };

export type WordsDisk = Awaited<ReturnType<typeof openWordsDisk>>;

/**
 * Words on the disk. A browser writes its database at once, and its plain storage up to a minute late: there only
 * what a page leaves behind has a place, as that can no longer wait for the database.
 */
export async function openWordsDisk() {
  const opening = indexedDB.open(DATABASE, 1);
  opening.onupgradeneeded = () => {
    opening.result.createObjectStore(STORE, { keyPath: ['name', 'tab'] });
    opening.result.createObjectStore(TAKEN);
  };
  const [database, tab] = await Promise.all([answerOf(opening), ownTab()]);
  const open = await openTabs();
  const kept = await readAll(database, open);

  /** Those of this tab, and otherwise the newest whose tab has gone. */
  const found = new Map<string, Kept>();
  for (const one of kept.toSorted((a, b) => a.at - b.at)) {
    const isOwn = one.tab === tab;
    if (isOwn || (!open.has(one.tab) && found.get(one.name)?.tab !== tab)) found.set(one.name, one);
  }

  /** Those of tabs that have gone, until this one has written its own in their place. */
  const former = new Map<string, Version>();
  for (const { name, tab: other, at } of found.values())
    if (other !== tab) former.set(name, { tab: other, at });

  function change(act: (store: IDBObjectStore) => void) {
    const transaction = database.transaction(STORE, 'readwrite');
    act(transaction.objectStore(STORE));
    const done = finished(transaction);
    transaction.commit();
    return done;
  }

  return {
    read: [...found.values()].map(({ name, text }) => [name, text] as const),

    async write(changes: readonly (readonly [name: string, text: string])[]) {
      const taken = changes.filter(([name]) => former.has(name));
      await change((store) => {
        for (const [name, text] of changes) {
          const before = former.get(name);
          if (text || before)
            store.put({ name, tab, text, at: Date.now(), former: before } satisfies Kept);
          else store.delete([name, tab]);
        }
      });
      if (!taken.length) return;
      // A tab that was only being loaded anew still has its words.
      const nowOpen = await openTabs();
      await change((store) => {
        for (const [name] of taken) {
          const other = former.get(name)?.tab;
          if (other && !nowOpen.has(other)) store.delete([name, other]);
        }
      });
      for (const [name] of taken) former.delete(name);
    },

    /** Keeps what could not be written any more, for the next time. */
    leave(words: ReadonlyMap<string, string>) {
      if (!words.size) return;
      try {
        const left: Left = {
          at: Date.now(),
          words: [...words].map(([name, text]) => [name, text, former.get(name)]),
        };
        localStorage.setItem(LEFT + tab, JSON.stringify(left));
      } catch {
        // What is too long for it is on its way to the database.
      }
    },

    async has(beginning: string) {
      const store = database.transaction(STORE).objectStore(STORE);
      const all: Kept[] = await answerOf(store.getAll(from(beginning)));
      return all.some(({ text }) => text);
    },
    forget: (beginning: string) => change((store) => store.delete(from(beginning))),
  };
}

/** Everything that is kept, after what lies in the plain storage was taken over. */
async function readAll(database: IDBDatabase, open: ReadonlySet<string>): Promise<Kept[]> {
  const lying = Object.keys(localStorage)
    .filter((key) => key.startsWith(LEFT))
    .map((key) => {
      const left: Left = JSON.parse(localStorage.getItem(key) ?? '');
      return { key, tab: key.slice(LEFT.length), ...left };
    });
  const transaction = database.transaction([STORE, TAKEN], 'readwrite');
  const store = transaction.objectStore(STORE);
  const taken = transaction.objectStore(TAKEN);
  for (const { key, tab, at, words } of lying) {
    // Its removal, too, reaches the disk late: after a crash it lies there once more.
    const before: number | undefined = await answerOf(taken.get(key));
    if (before !== undefined && before >= at) continue;
    taken.put(at, key);
    for (const [name, text, former] of words)
      store.put({ name, tab, text, at, former } satisfies Kept);
  }
  const all: Kept[] = await answerOf(store.getAll());
  // Its tab had no time left to remove what it had replaced.
  const isReplaced = ({ name, tab, at }: Kept) =>
    all.some((one) => one.name === name && one.former?.tab === tab && one.former.at === at);
  const past = all.filter((one) => !open.has(one.tab) && (!one.text || isReplaced(one)));
  for (const { name, tab } of past) store.delete([name, tab]);
  await finished(transaction);
  for (const { key } of lying) localStorage.removeItem(key);
  return all.filter((one) => one.text && !past.includes(one));
}

const from = (beginning: string) => IDBKeyRange.bound([beginning], [`${beginning}\uffff`]);

const TAB = 'trellane:tab';
/** So long the page before may need to let go of its tab's name. */
const RELOAD = 500;

/** The name of this tab: a reload keeps it, and a copy of the tab gets one of its own. */
async function ownTab(): Promise<string> {
  const known = sessionStorage.getItem(TAB);
  if (known && (await holds(known))) return known;
  const tab = crypto.randomUUID();
  sessionStorage.setItem(TAB, tab);
  await holds(tab);
  return tab;
}

/** Holds the name for as long as the page is there; answers whether nobody else does. */
const holds = (tab: string) =>
  new Promise<boolean>((resolve) => {
    navigator.locks
      .request(`${TAB}:${tab}`, { signal: AbortSignal.timeout(RELOAD) }, () => {
        resolve(true);
        return new Promise(() => {});
      })
      .catch(() => resolve(false));
  });

async function openTabs(): Promise<ReadonlySet<string>> {
  const { held = [] } = await navigator.locks.query();
  return new Set(held.map(({ name = '' }) => name.slice(TAB.length + 1)));
}

const answerOf = <Answer>(request: IDBRequest<Answer>) =>
  new Promise<Answer>((resolve, reject) => {
    request.onsuccess = () => resolve(request.result);
    request.onerror = () => reject(request.error);
  });

const finished = (transaction: IDBTransaction) =>
  new Promise<void>((resolve, reject) => {
    transaction.oncomplete = () => resolve();
    transaction.onabort = () => reject(transaction.error);
  });
