import { useState } from 'react';
import type { Chat } from '../../shared/cloud/index.ts';

/** Raised on the window when a workspace's skills may have changed. */
export const skillsChangedEvent = 'trellane:skills-changed';

const raise = (name: string, detail: object) =>
  window.dispatchEvent(new CustomEvent(name, { detail }));

export const tellSkillsChanged = (orgId: string, siteId?: string) =>
  raise(skillsChangedEvent, { orgId, ...(siteId && { siteId }) });

/** Has the workbench show a conversation that it does not know yet. */
export const openChat = (orgId: string, chat: Chat) =>
  raise('trellane:open-task-chat', {
    orgId,
    chat: { ...chat, created_at: new Date().toISOString() },
  });

/** Runs one request after the other, and keeps what went wrong with the last one. */
export function useRequests() {
  const [isBusy, setBusy] = useState(false);
  const [failure, setFailure] = useState('');
  async function run(work: () => Promise<unknown>) {
    setBusy(true);
    setFailure('');
    try {
      await work();
    } catch (reason) {
      setFailure((reason as Error).message);
    }
    setBusy(false);
  }
  return { isBusy, failure, setFailure, run };
}
