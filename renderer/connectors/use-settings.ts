import { useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  type ConnectorSettingsChange,
  connectorRequests,
  type SiteConnectorEntry,
} from '../../shared/cloud/index.ts';
import { ask } from '../cloud/index.ts';

export type Place = { org: string; site: string; provider: string };
export type SaveState =
  | { kind: 'none' | 'saving' | 'saved' }
  | { kind: 'failed'; reason: string; body: ConnectorSettingsChange };

const QUIET = 800;

/** A connector's settings. Changes are saved one after another, each on top of the answer before it. */
export function useSettings(
  place: Place,
  initial: SiteConnectorEntry,
  onConflict: (text: string) => void,
) {
  const [entry, setEntry] = useState(initial);
  const [save, setSave] = useState<SaveState>({ kind: 'none' });
  const [notes, setNotes] = useState(initial.binding?.notes ?? '');
  const last = useRef(initial);
  const queue = useRef(Promise.resolve());
  const unsaved = useRef<{ notes: string; timer: ReturnType<typeof setTimeout> }>(undefined);
  const hasConflict = useRef(false);

  const enqueue = (bodyOf: () => ConnectorSettingsChange) => {
    queue.current = queue.current.then(async () => {
      if (hasConflict.current) return;
      const body = bodyOf();
      setSave({ kind: 'saving' });
      try {
        last.current = await ask(connectorRequests.saveSettings, { ...place, body });
        setEntry(last.current);
        setSave({ kind: 'saved' });
      } catch (failure) {
        const { message, code } = failure as Error & { code?: string };
        if (code === 'revision_conflict') {
          hasConflict.current = true;
          onConflict(message);
        } else setSave({ kind: 'failed', reason: message, body });
      }
    });
  };
  const change = (changed: Partial<ConnectorSettingsChange>) =>
    enqueue(() => {
      const { binding } = last.current;
      return {
        revision: binding?.revision ?? 0,
        requestId: crypto.randomUUID(),
        accountId: binding?.accountId ?? null,
        resourceId: binding?.resourceId ?? null,
        notes: binding?.notes ?? '',
        detach: binding?.state === 'detached',
        ...changed,
      };
    });

  const saveNotes = () => {
    if (!unsaved.current) return;
    clearTimeout(unsaved.current.timer);
    const typed = unsaved.current.notes;
    unsaved.current = undefined;
    change({ notes: typed });
  };
  const saveOnLeaving = useEffectEvent(saveNotes);
  useEffect(() => () => saveOnLeaving(), []);

  return {
    entry,
    save,
    notes,
    change,
    retry: (body: ConnectorSettingsChange) => enqueue(() => body),
    saveNotes,
    typeNotes(text: string) {
      setNotes(text);
      clearTimeout(unsaved.current?.timer);
      unsaved.current = { notes: text, timer: setTimeout(saveNotes, QUIET) };
    },
  };
}
