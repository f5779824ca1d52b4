/** Raised on the window when the skills of a workspace, or of one of its websites, may have changed. */
export const skillsChangedEvent = 'trellane:skills-changed';

export const tellSkillsChanged = (orgId: string, siteId?: string) =>
  window.dispatchEvent(
    new CustomEvent(skillsChangedEvent, { detail: { orgId, ...(siteId && { siteId }) } }),
  );
