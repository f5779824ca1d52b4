import { useEffect, useState } from 'react';
import { registrationRequests } from '../../shared/cloud/index.ts';

/** Whether anybody may create an account: unknown at first, closed when it cannot be found out. */
export function useAccountCreation(isAsked: boolean): 'unknown' | 'open' | 'closed' {
  const [creation, setCreation] = useState<'unknown' | 'open' | 'closed'>('unknown');
  useEffect(() => {
    if (!isAsked) return;
    const abort = new AbortController();
    fetch(registrationRequests.options.path, { credentials: 'omit', signal: abort.signal })
      .then(async (response) => response.ok && (await response.json()).enabled === true)
      .catch(() => false)
      .then((isOpen) => abort.signal.aborted || setCreation(isOpen ? 'open' : 'closed'));
    return () => abort.abort();
  }, [isAsked]);
  return creation;
}
