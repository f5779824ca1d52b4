import { hasKeptWords } from '../window/index.ts';

/** Whether a person has typed something here that is neither sent nor saved; the app itself keeps what is for support. */
export async function hasUnsavedWords(personId: string): Promise<boolean> {
  if (await hasKeptWords(personId)) return true;
  const kept = await window.trellane?.supportDraft({ part: 'words' }).catch(() => undefined);
  return Boolean(kept?.text);
}
