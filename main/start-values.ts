import { isAbsolute, join } from 'node:path';
import { PRODUCTION_ORIGIN } from '../shared/product.ts';

/** The profile folder: every file the app keeps lies in it. */
export function userDataFolder(options: {
  chosen: string | undefined;
  applicationData: string;
  packaged: boolean;
}): string {
  const { chosen, applicationData, packaged } = options;
  if (!chosen)
    return join(applicationData, packaged ? 'Brightfen Trellane' : 'Brightfen Trellane Dev');
  if (!isAbsolute(chosen)) throw new Error('Invalid profile directory');
  return chosen;
}

/** The cloud service's address, taken as it stands: a path or trailing slash stays part of it. */
export function cloudOrigin(configured: string | undefined): string {
  const origin = configured || PRODUCTION_ORIGIN;
  const { protocol, hostname } = new URL(origin);
  const onThisComputer = hostname === 'localhost' || hostname === '127.0.0.1';
  if (protocol !== 'https:' && !(protocol === 'http:' && onThisComputer))
    throw new Error('Invalid cloud origin');
  return origin;
}
