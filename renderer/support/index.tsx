/*
 * Opens the kept draft before it mounts the contact form, so the form has its saved content from
 * the first render.
 */
import { useState } from 'react';
import { useLoad, usePerson } from '../window/index.ts';
import { ContactSupport } from './contact-support.tsx';
import { type KeptDraft, openKeptDraft } from './kept-draft.ts';

/** The page "contact". */
export function Contact() {
  const { id, email } = usePerson();
  const [opened, setOpened] = useState<{ id: string; kept: KeptDraft | undefined }>();
  useLoad(async (isWanted) => {
    const kept = await openKeptDraft();
    if (isWanted()) setOpened({ id, kept });
  }, id);
  // A draft opened under another id is not passed on, and the key gives each person a form with
  // fresh state.
  return opened?.id === id ? <ContactSupport key={id} email={email} kept={opened.kept} /> : null;
}
