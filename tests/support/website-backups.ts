import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createCopyRequest, WebsiteBackups } from '../../main/copies/backups/index.ts';
import { SiteCopyJobs, type SiteCopyNative } from '../../main/copies/jobs/index.ts';
import { signedInAt } from '../../main/test-session.ts';
import type { ServedWebsites } from './website-server.ts';

interface BackupsOptions {
  /** Holds the copies of a computer; without it the computer is a new one. */
  root?: string;
  /** Between two requests, in milliseconds. */
  spacing?: number;
  verifyDatabase: SiteCopyNative['verifyDatabase'];
}

/** The app's own service that backs up websites, without the programs that it finds on a computer. */
export function startBackups(
  { person, cloud }: Pick<ServedWebsites, 'person' | 'cloud'>,
  options: BackupsOptions,
) {
  const root = options.root ?? join(mkdtempSync(join(tmpdir(), 'profile-')), 'site-copies');
  const unavailable = async () => {
    throw new Error('There is no such program.');
  };
  const backups = new WebsiteBackups({
    root,
    deviceId: 'this computer',
    jobs: new SiteCopyJobs({ root: join(root, 'jobs'), deviceId: 'this computer' }),
    session: signedInAt(cloud.origin, person.cookie).account.session,
    request: createCopyRequest(options.spacing),
    native: {
      assertAvailable() {},
      isReady: async () => true,
      runtime: async () => ({ server: 'server', client: 'client' }),
      verifyDatabase: options.verifyDatabase,
      prepareRuntime: unavailable,
      php: async () => null,
      startPreview: unavailable,
    },
    showFolder() {},
    waysBack: async () => [],
    installLocal() {},
    openPreview: unavailable,
    closePreview() {},
  });
  return { root, backups };
}
