import { type BrowserWindow, dialog } from 'electron';
import {
  defaultLocale,
  type LabelKey,
  type Locale,
  translate,
} from '../../../shared/texts/index.ts';
import type { Refused } from './sign-in-client.ts';

type Window = BrowserWindow | undefined;

/** Tells the person that the link from their browser has signed nobody in. */
export const tellFailedSignIn = (window: Window, reason?: string) =>
  // Whoever is signed out has no language yet.
  tell(window, translate(defaultLocale, 'connections.accountsSignInFailed'), reason);

const REFUSED: Readonly<Record<Refused, LabelKey>> = {
  opening: 'connections.accountsSavedSignInNotOpened',
  keeping: 'connections.accountsSignInNotKept',
  keepingOnFullDisk: 'connections.accountsSignInNotKeptOnFullDisk',
};

/** Tells them that the system has refused to open their sign-in, or to keep it. */
export const tellRefusedSecrets = (window: Window, what: Refused, locale: Locale) =>
  tell(window, translate(locale, REFUSED[what]));

function tell(window: Window, message: string, detail?: string) {
  const box = { message, ...(detail && { detail }) };
  return window ? dialog.showMessageBox(window, box) : dialog.showMessageBox(box);
}
