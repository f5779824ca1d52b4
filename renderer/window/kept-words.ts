const PREFIX = 'trellane:unsent:';
/** What is too long for the disk is kept for as long as the window. */
const inWindow = new Map<string, string>();

/** The name under which words are kept that nobody has sent or saved yet. They are shown to their person alone. */
export const keptName = (personId: string, place: string) => `${PREFIX}${personId}:${place}`;

export const keptWords = (name: string) => inWindow.get(name) ?? localStorage.getItem(name) ?? '';

/** Empty ones are forgotten. */
export function keepWords(name: string, words: string) {
  inWindow.delete(name);
  try {
    if (words) localStorage.setItem(name, words);
    else localStorage.removeItem(name);
  } catch {
    localStorage.removeItem(name);
    inWindow.set(name, words);
  }
}

/** Whether a person has written something here that is neither sent nor saved. */
export const hasKeptWords = (personId: string) =>
  [...inWindow.keys(), ...Object.keys(localStorage)].some((name) =>
    name.startsWith(keptName(personId, '')),
  );

/** Also those of places that nobody has opened since the app was started. */
export function forgetAllKeptWords() {
  inWindow.clear();
  for (const name of Object.keys(localStorage))
    if (name.startsWith(PREFIX)) localStorage.removeItem(name);
}
