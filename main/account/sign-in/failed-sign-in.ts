import { type BrowserWindow, dialog } from 'electron';
import { defaultLocale, translate } from '../../../shared/texts/index.ts';

/** Tells the person that the link from their browser has signed nobody in. */
export function tellFailedSignIn(window: BrowserWindow | undefined, detail?: string) {
  // Whoever is signed out has no language yet.
  const message = translate(defaultLocale, 'connections.accountsSignInFailed');
  const box = { message, ...(detail && { detail }) };
  return window ? dialog.showMessageBox(window, box) : dialog.showMessageBox(box);
}
