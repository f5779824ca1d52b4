import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { asPersonNow, transientApiError } from '../cloud/index.ts';
import { keepWords, keptName, keptWords, usePerson } from '../window/index.ts';

export type SaveState =
  { kind: 'none' | 'saving' | 'saved' } | { kind: 'failed'; reason: string; retry: () => void };

type SaveQueue<Saved, Body> = {
  initial: Saved;
  send: (body: Body) => Promise<Saved>;
  /** With such a refusal the record is read anew, and no change that is made here counts any more. */
  isStale: (code: string | undefined) => boolean;
  onStale: (text: string) => void;
};

/** Saves the changes of one record one after another, each on top of the answer before it. */
export function useSaveQueue<Saved, Body>(options: SaveQueue<Saved, Body>) {
  type Change = (latest: Saved) => Body;
  const { send, isStale, onStale } = options;
  const [saved, setSaved] = useState(options.initial);
  const [state, setState] = useState<SaveState>({ kind: 'none' });
  const last = useRef(options.initial);
  /** It may have been saved, though no answer came: the next one builds on it. */
  const unanswered = useRef<{ change: Change; body: Body }>(undefined);
  const queue = useRef(Promise.resolve());
  const hasEnded = useRef(false);
  const [person] = useState(asPersonNow);

  async function sendNext(next: { change: Change; body: Body }) {
    unanswered.current = next;
    try {
      last.current = await send(next.body);
      unanswered.current = undefined;
      setSaved(last.current);
    } catch (failure) {
      if (!transientApiError(failure)) unanswered.current = undefined;
      throw failure;
    }
  }

  const save = (change: Change) => {
    queue.current = queue.current.then(async () => {
      if (hasEnded.current || !person.isHere()) return;
      setState({ kind: 'saving' });
      try {
        const earlier = unanswered.current;
        if (earlier) await sendNext(earlier);
        if (earlier?.change !== change) await sendNext({ change, body: change(last.current) });
        setState({ kind: 'saved' });
      } catch (failure) {
        const { message, code } = failure as Error & { code?: string };
        if (isStale(code)) {
          hasEnded.current = true;
          setState({ kind: 'none' });
          onStale(message);
        } else setState({ kind: 'failed', reason: message, retry: () => save(change) });
      }
    });
  };
  return {
    saved,
    state,
    save,
    /** Everything that was to be saved has had its try. */
    settled: () => queue.current,
  };
}

const QUIET = 800;

/** What was typed and not saved, with what the record said then. */
type Left = { text: string; onto: string };

/** A text that is saved when its writer pauses, or goes away. Its record has this name. */
export function useTypedNotes(record: string, saved: string, save: (text: string) => void) {
  const name = keptName(usePerson().id, `notes:${record}`);
  const [initial] = useState(() => openedNotes(saved, keptWords(name)));
  const [text, setText] = useState(initial);
  const latest = useRef(initial);
  const unsaved = useRef<{ text: string; timer?: ReturnType<typeof setTimeout> }>(
    initial === saved ? undefined : { text: initial },
  );
  const onto = useRef(saved);
  function keep() {
    const left: Left = { text: latest.current, onto: onto.current };
    keepWords(name, left.text.trim() === left.onto.trim() ? '' : JSON.stringify(left));
  }

  const saveNow = () => {
    if (!unsaved.current) return;
    clearTimeout(unsaved.current.timer);
    const typed = unsaved.current.text;
    unsaved.current = undefined;
    save(typed);
  };
  const saveOnLeaving = useEffectEvent(saveNow);
  useEffect(() => () => saveOnLeaving(), []);

  return {
    text,
    /** The same for whoever saves later. */
    latest,
    saveNow,
    /** The record says this now. */
    isSaved(notes: string) {
      onto.current = notes;
      keep();
    },
    /** What was typed last is no longer wanted. */
    drop() {
      clearTimeout(unsaved.current?.timer);
      unsaved.current = undefined;
    },
    type(next: string) {
      setText(next);
      latest.current = next;
      keep();
      clearTimeout(unsaved.current?.timer);
      unsaved.current = { text: next, timer: setTimeout(saveNow, QUIET) };
    },
  };
}

/** Where somebody else has changed the record meanwhile, one text stands behind the other. */
function openedNotes(saved: string, words: string) {
  if (!words) return saved;
  const { text, onto }: Left = JSON.parse(words);
  return onto === saved || text.includes(saved) ? text : `${saved}\n\n${text}`;
}
