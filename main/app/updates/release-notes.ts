import type { ReleaseInformation } from './auto-updater.ts';

/** What is new, as one text; a release may bring the notes of several versions. */
export function releaseNotesText(notes: ReleaseInformation['releaseNotes']): string | undefined {
  const texts = Array.isArray(notes)
    ? notes.flatMap(({ version, note }) => (note ? [`${version}\n${note.trim()}`] : []))
    : [notes?.trim() ?? ''];
  return texts.join('\n\n') || undefined;
}
