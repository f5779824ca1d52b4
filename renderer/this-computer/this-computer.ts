import type { ThisComputer } from '../../shared/bridge/index.ts';

/** The web page only has to know which app is for it: whatever else an app can do, it leaves to the app. */
let known: ThisComputer = {
  system: /windows/i.test(globalThis.navigator?.userAgent ?? '') ? 'windows' : 'macos',
  hasExtension: true,
  keepsCopies: true,
  hasTerminals: true,
  runsAi: true,
  isolatesAi: true,
};

/** Asks the app, before the first screen shows. */
export async function learnThisComputer() {
  if (window.trellane) known = await window.trellane.thisComputer();
}

export const thisComputer = () => known;

/** Where a web page leads to the app for the computer that shows it. */
export const appDownload = () =>
  known.system === 'windows' ? '/download/windows' : '/download/mac';
