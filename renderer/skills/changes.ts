/** Raised on the window when a workspace's skills may have changed. */
export const skillsChangedEvent = 'trellane:skills-changed';

export const tellSkillsChanged = (orgId: string, siteId?: string) =>
  window.dispatchEvent(
    new CustomEvent(skillsChangedEvent, { detail: { orgId, ...(siteId && { siteId }) } }),
  );
