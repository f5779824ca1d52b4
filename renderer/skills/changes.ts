import { useState } from 'react';

/** Raised on the window when a workspace's skills may have changed. */
export const skillsChangedEvent = 'trellane:skills-changed';

export const tellSkillsChanged = (orgId: string, siteId?: string) =>
  window.dispatchEvent(
    new CustomEvent(skillsChangedEvent, { detail: { orgId, ...(siteId && { siteId }) } }),
  );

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
