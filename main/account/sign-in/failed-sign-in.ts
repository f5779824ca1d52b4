import { type BrowserWindow, dialog } from 'electron';
import { defaultLocale, translate } from '../../../shared/texts/index.ts';

/** Tells the person that the link from their browser has signed nobody in. */
export function tellFailedSignIn(window: BrowserWindow | undefined) {
  // Whoever is signed out has no language yet.
  const message = translate(defaultLocale, 'connections.accountsSignInFailed');
  return window ? dialog.showMessageBox(window, { message }) : dialog.showMessageBox({ message });
}
