import { type BrowserWindow, dialog, type MessageBoxOptions } from 'electron';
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

/** Asks whoever is at the computer, as a sign-out does, before another person signs in there. */
export async function askToMakeWay(
  window: Window,
  { running, backups }: { running: string[]; backups: string | null },
  locale: Locale,
): Promise<boolean> {
  if (!running.length && !backups) return true;
  const text = (key: LabelKey) => translate(locale, key);
  const folder = backups ? [text('common.signOutBackupsDescription'), backups] : [];
  const question: MessageBoxOptions = {
    type: 'question',
    message: text(running.length ? 'common.signOutRunning' : 'common.signOutBackups'),
    detail: [text('connections.accountsAnotherPerson'), ...running, ...folder].join('\n'),
    buttons: [text('common.signOutStay'), text('common.SidebarSignOut')],
    defaultId: 0,
    cancelId: 0,
  };
  const { response } = await show(window, question);
  return response === 1;
}

function tell(window: Window, message: string, detail?: string) {
  const box = { message, ...(detail && { detail }) };
  return show(window, box);
}

const show = (window: Window, box: MessageBoxOptions) =>
  window ? dialog.showMessageBox(window, box) : dialog.showMessageBox(box);
