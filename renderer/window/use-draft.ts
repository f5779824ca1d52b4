import { useEffect, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { isOutdated } from '../cloud/index.ts';
import { usePerson } from './contexts.tsx';
import { keepWords, keptName, keptWords } from './kept-words.ts';

export type Draft<Fields extends object> = {
  fields: Fields;
  edit: (changes: Partial<Fields> | ((latest: Fields) => Partial<Fields>)) => void;
  /** They were typed at an earlier time, and are not saved yet. */
  isLeftOver: boolean;
  /** Somebody has saved a newer version since the first of them was typed. Called, they go on top of it. */
  replaceNewer: (() => void) | undefined;
  /**
   * Has the fields saved. Where somebody else has saved first, and the record is read anew, what was typed goes on top
   * of that, unless both have changed the same.
   */
  save: <Answer>(send: (fields: Fields) => Promise<Answer>) => Promise<Answer>;
  /** The fields as they are in this moment have been saved; with these that the service has given them. */
  saved: (answered?: Partial<Fields>) => void;
  /** Back to what the form begins with. */
  discard: () => void;
};

/** Keeps a form's words in its own way, and answers whether they stay for as long as it wants. */
export type DraftStore = {
  read: () => string;
  keep: (words: string) => boolean | Promise<boolean>;
};

type State<Fields> = {
  name: string;
  /** As it was read last. */
  record: Fields;
  /** What counts as saved: after a save that is newer than the record. */
  start: Fields;
  fields: Fields;
  /** Each save that was begun: it may have been carried out without an answer. */
  sent?: readonly Fields[];
  isLeftOver: boolean;
};

/** So long a form may take to learn of a version that has just refused its own. */
const READING = 5000;

/**
 * The fields of a form. What a person has changed in them is there again after a closed dialog, another page
 * and a restart, until it is saved or discarded. Passwords, keys and tokens have no place in it.
 * @param thing What the form is for, such as a skill with its workspace.
 * @param initial What it begins with, in the latest version that is known.
 * @param store For words that must not lie readable on the disk.
 * @param onKept Told after each change whether it outlasts the window.
 */
export function useDraft<Fields extends object & { onto?: never }>(
  thing: string,
  initial: () => Fields,
  store?: DraftStore,
  onKept?: (isKept: boolean) => void,
): Draft<Fields> {
  const { id } = usePerson();
  const name = keptName(id, `form:${thing}`);
  const { read, keep } = useMemo(
    () => store ?? { read: () => keptWords(name), keep: (words) => keepWords(name, words) },
    [store, name],
  );
  const open = () => opened(name, initial, read());
  const [latest, setLatest] = useState(open);
  const state = caughtUp(latest.name === name ? latest : open(), initial());
  if (state !== latest) setLatest(state);
  const { start, fields, isLeftOver } = state;
  const shown = useRef(state);
  useLayoutEffect(() => {
    shown.current = state;
  });

  const tell = useEffectEvent((isKept: boolean) => onKept?.(isKept));
  useEffect(() => {
    const words = wordsOf(fields, start);
    void Promise.resolve(keep(words)).then((isKept) => tell(isKept || !words));
  }, [keep, start, fields]);

  /** The form may be gone, or be another thing's by now. Whoever has come back to it may have typed on. */
  function begin(next: (now: State<Fields>) => State<Fields>) {
    if (read() === wordsOf(fields, start)) void keep('');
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

  async function save<Answer>(send: (fields: Fields) => Promise<Answer>): Promise<Answer> {
    const sent = shown.current.fields;
    setLatest((now) => ({ ...now, sent: [...(now.sent ?? []), sent] }));
    try {
      return await send(sent);
    } catch (failure) {
      if (!isOutdated(failure) || !(await goesOnTop(sent))) throw failure;
      return save(send);
    }
  }

  async function goesOnTop(refused: Fields) {
    for (const until = Date.now() + READING; Date.now() < until; ) {
      const { record, fields: latest } = shown.current;
      if (newerVersion(record, refused)) return !newerVersion(record, latest);
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
    return false;
  }

  return {
    fields,
    edit,
    isLeftOver,
    replaceNewer: newer && (() => edit(newer)),
    save,
    saved: (answered) =>
      begin(({ sent = [], ...now }) => ({
        ...now,
        start: { ...(sent.at(-1) ?? fields), ...answered },
        // The person may have typed on meanwhile.
        fields: { ...now.fields, ...answered },
        isLeftOver: false,
      })),
    discard: () => {
      const first = initial();
      begin(() => ({ name, record: first, start: first, fields: first, isLeftOver: false }));
    },
  };
}

/** What a record calls its version. A proposal is an agent's. */
const VERSIONS = ['revision', 'expectedVersion', 'proposal'];
/** What says on which version a form was begun: a document also keeps its texts, for joining others' changes. */
const BEGUN_ON = [...VERSIONS, 'common'];

/** The version of the record, where the form was begun on another one. */
function newerVersion<Fields extends object>(record: Fields, fields: Fields) {
  for (const key of VERSIONS as (keyof Fields)[])
    if (record[key] !== undefined && record[key] !== fields[key])
      return { [key]: record[key] } as Partial<Fields>;
}

const isSame = (one: unknown, other: unknown) => JSON.stringify(one) === JSON.stringify(other);

const typedIn = <Fields extends object>(fields: Fields, start: Fields) =>
  (Object.keys(fields) as (keyof Fields)[]).filter((key) => !isSame(fields[key], start[key]));

/**
 * The record has got a newer version since the form was begun. What was typed goes on top of it, unless somebody else
 * has changed the same fields: then it stays on the version that it was begun on, beside all that was not typed. An agent
 * that proposes something else for a field was asked for that, and the field has the newest.
 */
function caughtUp<Fields extends object>(state: State<Fields>, record: Fields): State<Fields> {
  if (!newerVersion(record, state.record)) return state;
  const { start, fields, sent = [] } = state;
  const typed = typedIn(fields, start);
  const apart = typed.filter((key) =>
    [start, fields, ...sent].some((own) => isSame(record[key], own[key])),
  );
  const goesOnTop = apart.length === typed.length || 'proposal' in record;
  const own = goesOnTop ? apart : [...typed, ...(BEGUN_ON as (keyof Fields)[])];
  const kept = own.filter((key) => key in fields).map((key) => [key, fields[key]]);
  return { ...state, record, start: record, fields: { ...record, ...Object.fromEntries(kept) } };
}

/** What is kept of a form: all of it, with what the record said in the fields that were typed. */
const wordsOf = <Fields extends object>(fields: Fields, start: Fields) =>
  isSame(fields, start)
    ? ''
    : JSON.stringify({
        ...fields,
        onto: Object.fromEntries(typedIn(fields, start).map((key) => [key, start[key]])),
      });

function opened<Fields extends object>(
  name: string,
  initial: () => Fields,
  words: string,
): State<Fields> {
  const record = initial();
  if (!words) return { name, record, start: record, fields: record, isLeftOver: false };
  const { onto, ...typed } = JSON.parse(words);
  // A later version of the form may have fields that this one did not know.
  const fields: Fields = { ...record, ...typed };
  if (!onto || !newerVersion(record, fields))
    return { name, record, start: record, fields, isLeftOver: true };
  const begun: Fields = { ...fields, ...onto };
  const state = caughtUp({ name, record: begun, start: begun, fields, isLeftOver: true }, record);
  return { ...state, isLeftOver: !isSame(state.fields, state.start) };
}
