import { useEffect, useState } from 'react';
import type { LocalSupportSubmission } from '../../shared/cloud/index.ts';

const POLL_EVERY = 10_000;
const request = { path: '/api/support/local-submissions', method: 'GET' } as const;

/** Nothing where they could not be read. */
export async function readSupportSubmissions() {
  const answer = await window.trellane?.api(request).catch(() => undefined);
  const { submissions } = Object(answer) as { submissions?: LocalSupportSubmission[] };
  return Array.isArray(submissions) ? submissions : undefined;
}

/** The person's messages to support that this computer has sent or still keeps, newest first; none on the web. */
export function useSupportSubmissions(): readonly LocalSupportSubmission[] {
  const [submissions, setSubmissions] = useState<readonly LocalSupportSubmission[]>([]);

  useEffect(() => {
    if (!window.trellane) return;
    let isShown = true;
    async function read() {
      // What could not be read now is read a moment later.
      const submissions = await readSupportSubmissions();
      if (isShown && submissions) setSubmissions(submissions);
    }
    read();
    const timer = setInterval(read, POLL_EVERY);
    window.addEventListener('focus', read);
    return () => {
      isShown = false;
      clearInterval(timer);
      window.removeEventListener('focus', read);
    };
  }, []);

  return submissions;
}
