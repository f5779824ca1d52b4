import { useState } from 'react';
import type { WebsiteDraft } from './new-website.ts';

/** What was typed stays for as long as the window, so that a way round by a hosting's settings loses nothing. */
export function useWebsiteDraft(scope: string) {
  const key = `trellane:add-website:${scope}`;
  const [draft, setDraft] = useState(() => read(key));
  return {
    draft,
    change(fields: WebsiteDraft) {
      const next = { ...draft, ...fields };
      setDraft(next);
      sessionStorage.setItem(key, JSON.stringify(next));
    },
    forget() {
      setDraft({});
      sessionStorage.removeItem(key);
    },
  };
}

function read(key: string): WebsiteDraft {
  try {
    return JSON.parse(sessionStorage.getItem(key) ?? '{}');
  } catch {
    return {};
  }
}
