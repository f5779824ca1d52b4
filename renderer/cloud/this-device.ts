import { useEffect, useState } from 'react';
import { t } from '../language/index.ts';

/** The id by which the cloud gives work to this computer. The web page has no computer to offer. */
export async function thisDevice(orgId: string): Promise<string> {
  const answer = await window.trellane?.workflow({ orgId, action: 'device' });
  if (answer && typeof answer === 'object' && 'deviceId' in answer) return String(answer.deviceId);
  throw new Error(t('actions.modelOpenTheDesktopAppToAssign'));
}

/** The same for a screen: nothing until it is known, and on the web. */
export function useThisDevice(orgId: string) {
  const [id, setId] = useState<string>();
  useEffect(() => {
    thisDevice(orgId).then(setId, () => {});
  }, [orgId]);
  return id;
}
