import { useEffect, useMemo, useState } from 'react';
import { usePerson } from './contexts.tsx';
import { keepWords, keptName, keptWords } from './kept-words.ts';

export type Draft<Fields extends object> = {
  fields: Fields;
  edit: (changes: Partial<Fields> | ((latest: Fields) => Partial<Fields>)) => void;
  /** They were typed at an earlier time, and are not saved yet. */
  isLeftOver: boolean;
  /** Somebody has saved a newer version since they were typed. Called, they go on top of it. */
  replaceNewer: (() => void) | undefined;
  /** The fields as they are in this moment have been saved; with these that the service has given them. */
  saved: (answered?: Partial<Fields>) => void;
  /** Back to what the form begins with. */
  discard: () => void;
};

/** Keeps a form's words in its own way. */
export type DraftStore = { read: () => string; keep: (words: string) => void };

type State<Fields> = { name: string; start: Fields; fields: Fields; isLeftOver: boolean };

/**
 * The fields of a form. What a person has changed in them is there again after a closed dialog, another page
 * and a restart, until it is saved or discarded. Passwords, keys and tokens have no place in it.
 * @param thing What the form is for, such as a skill with its workspace.
 * @param store For words that must not lie readable on the disk.
 */
export function useDraft<Fields extends object>(
  thing: string,
  initial: () => Fields,
  store?: DraftStore,
): Draft<Fields> {
  const { id } = usePerson();
  const name = keptName(id, `form:${thing}`);
  const { read, keep } = useMemo(
    () => store ?? { read: () => keptWords(name), keep: (words) => keepWords(name, words) },
    [store, name],
  );
  const open = () => opened(name, initial, read());
  const [latest, setLatest] = useState(open);
  const state = latest.name === name ? latest : open();
  if (state !== latest) setLatest(state);
  const { start, fields, isLeftOver } = state;

  useEffect(() => {
    const words = JSON.stringify(fields);
    keep(words === JSON.stringify(start) ? '' : words);
  }, [keep, start, fields]);

  /** The form may be gone, or be another thing's by now. */
  function begin(next: (now: State<Fields>) => State<Fields>) {
    keep('');
    setLatest((now) => (now.name === name ? next(now) : now));
  }

  const edit: Draft<Fields>['edit'] = (changes) =>
    setLatest((now) => ({
      ...now,
      fields: {
        ...now.fields,
        ...(typeof changes === 'function' ? changes(now.fields) : changes),
      },
    }));
  const newer = newerVersion(start, fields);

  return {
    fields,
    edit,
    isLeftOver,
    replaceNewer: isLeftOver && newer ? () => edit(newer) : undefined,
    saved: (answered) =>
      begin((now) => ({
        name,
        start: { ...fields, ...answered },
        // The person may have typed on meanwhile.
        fields: { ...now.fields, ...answered },
        isLeftOver: false,
      })),
    discard: () => {
      const first = initial();
      begin(() => ({ name, start: first, fields: first, isLeftOver: false }));
    },
  };
}

/** What a record calls its version, where the form was begun on an older one. */
function newerVersion<Fields extends object>(start: Fields, fields: Fields) {
  for (const key of ['revision', 'expectedVersion'] as (keyof Fields)[])
    if (start[key] !== undefined && start[key] !== fields[key])
      return { [key]: start[key] } as Partial<Fields>;
}

function opened<Fields extends object>(
  name: string,
  initial: () => Fields,
  words: string,
): State<Fields> {
  const start = initial();
  // A later version of the form may have fields that this one did not know.
  const fields = words ? { ...start, ...JSON.parse(words) } : start;
  return { name, start, fields, isLeftOver: words !== '' };
}
