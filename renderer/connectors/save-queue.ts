import { useEffect, useEffectEvent, useRef, useState } from 'react';

export type SaveState<Body> =
  { kind: 'none' | 'saving' | 'saved' } | { kind: 'failed'; reason: string; body: Body };

type SaveQueue<Saved, Body> = {
  initial: Saved;
  send: (body: Body) => Promise<Saved>;
  /** With such a refusal the record is read anew, and nothing typed here counts any more. */
  isStale: (code: string | undefined) => boolean;
  onStale: (text: string) => void;
};

/** Saves the changes of one record one after another, each on top of the answer before it. */
export function useSaveQueue<Saved, Body>(options: SaveQueue<Saved, Body>) {
  const { send, isStale, onStale } = options;
  const [saved, setSaved] = useState(options.initial);
  const [state, setState] = useState<SaveState<Body>>({ kind: 'none' });
  const last = useRef(options.initial);
  const queue = useRef(Promise.resolve());
  const hasEnded = useRef(false);

  const save = (bodyOf: (latest: Saved) => Body) => {
    queue.current = queue.current.then(async () => {
      if (hasEnded.current) return;
      const body = bodyOf(last.current);
      setState({ kind: 'saving' });
      try {
        last.current = await send(body);
        setSaved(last.current);
        setState({ kind: 'saved' });
      } catch (failure) {
        const { message, code } = failure as Error & { code?: string };
        if (isStale(code)) {
          hasEnded.current = true;
          setState({ kind: 'none' });
          onStale(message);
        } else setState({ kind: 'failed', reason: message, body });
      }
    });
  };
  return {
    saved,
    state,
    save,
    retry: (body: Body) => save(() => body),
    /** Everything that was to be saved has had its try. */
    settled: () => queue.current,
  };
}

const QUIET = 800;

/** A text that is saved when its writer pauses, or goes away. */
export function useTypedNotes(initial: string, save: (text: string) => void) {
  const [text, setText] = useState(initial);
  const latest = useRef(initial);
  const unsaved = useRef<{ text: string; timer: ReturnType<typeof setTimeout> }>(undefined);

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
    /** What was typed last is no longer wanted. */
    drop() {
      clearTimeout(unsaved.current?.timer);
      unsaved.current = undefined;
    },
    type(next: string) {
      setText(next);
      latest.current = next;
      clearTimeout(unsaved.current?.timer);
      unsaved.current = { text: next, timer: setTimeout(saveNow, QUIET) };
    },
  };
}
