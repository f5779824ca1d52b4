import type { ThisComputer } from '../../shared/bridge/index.ts';

const isMac = !/windows/i.test(globalThis.navigator?.userAgent ?? '');
/** The web page leads to the app for the computer that shows it, and only to what that one can do. */
let known: ThisComputer = {
  system: isMac ? 'macos' : 'windows',
  hasExtension: isMac,
  keepsCopies: isMac,
  hasTerminals: isMac,
  runsAi: true,
  isolatesAi: isMac,
};

/** Asks the app, before the first screen shows. */
export async function learnThisComputer() {
  if (window.trellane) known = await window.trellane.thisComputer();
}

export const thisComputer = () => known;

/** Where a web page leads to the app for the computer that shows it. */
export const appDownload = () =>
  known.system === 'windows' ? '/download/windows' : '/download/mac';
