/*
 * Gives tabs their icon, their visible title and the pair of element ids by which a tab's trigger
 * and its surface refer to each other in ARIA attributes.
 */
import { FileText, MessageSquare, SquareTerminal } from 'lucide-react';
import { t } from '../../language/index.ts';
import { defaultTitles, type TabKind, type WorkbenchTab } from '../layout/index.ts';

export const tabIcon: Record<TabKind, typeof FileText> = {
  chat: MessageSquare,
  terminal: SquareTerminal,
  context: FileText,
  skill: FileText,
};

/** The title, or the default one in the current language: titles are stored in English. */
export function tabLabel({ kind, chatId, title }: WorkbenchTab): string {
  if (kind === 'chat' && !chatId) return t('common.PanesNewConversation');
  // Only a title equal to the stored default is translated; any other is shown as it stands.
  if (kind === 'context' && title === defaultTitles.context) return t('common.contextTab');
  if (kind === 'terminal' && title === defaultTitles.terminal) return t('common.terminalTab');
  return title;
}

export const triggerId = (tabId: string) => `tab-${tabId}`;
export const surfaceId = (tabId: string) => `surface-${tabId}`;
