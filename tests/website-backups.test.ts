import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { cloudCopySource } from '../main/website-backups/cloud-source.ts';
import { createCopyRequest, verifyForTask, WebsiteBackups } from '../main/website-backups/index.ts';
import { SiteCopyJobs } from '../main/website-copies/index.ts';

import { copyRequests, copySource, filled, websiteRequests } from '../shared/cloud/index.ts';
import { hasRealWebsite, type RealWebsite, startRealWebsite } from './support/real-website.ts';

describe.skipIf(!hasRealWebsite)('a website’s export', () => {
  const exportFolder = mkdtempSync(join(tmpdir(), 'exports-'));
  let website: RealWebsite;
  let ids: { org: string; site: string };
  beforeAll(async () => {
    website = await startRealWebsite({ exportFolder });
    ids = { org: website.site.workspace_id, site: website.site.id };
  });
  afterAll(() => website?.close());

  const { signal } = new AbortController();
  async function openExport(operationId: string = randomUUID()) {
    const { person, cloud } = website;
    const request = createCopyRequest({
      apiOrigin: cloud.origin,
      cookie: () => person.cookie,
      spacing: 0,
    });
    const send = ({ method, path, body }: ReturnType<typeof filled>) =>
      request(path, method, body, signal);
    const current = async () => copySource.parse(await send(filled(copyRequests.source, ids)));
    const source = await current();
    const open = cloudCopySource({
      transport: {
        current,
        rpc: (request) =>
          send(
            filled(copyRequests.operate, {
              ...ids,
              operation: operationId,
              body: { binding: source.binding, request },
            }),
          ),
      },
      source,
      operationId,
      resume: false,
      pollInterval: 50,
    });
    return { operationId, source, snapshot: await open(undefined, randomUUID(), signal) };
  }

  /** The service of the app, on a profile of its own. The restore check has tests of its own. */
  function startBackups(root = join(mkdtempSync(join(tmpdir(), 'profile-')), 'site-copies')) {
    const { person, cloud } = website;
    const unavailable = async () => {
      throw new Error('There is no such program.');
    };
    const checked: string[] = [];
    const backups = new WebsiteBackups({
      root,
      deviceId: 'this computer',
      jobs: new SiteCopyJobs({ root: join(root, 'jobs'), deviceId: 'this computer' }),
      actor: () => 'robin',
      request: createCopyRequest({
        apiOrigin: cloud.origin,
        cookie: () => person.cookie,
        spacing: 0,
      }),
      native: {
        assertAvailable() {},
        runtime: async () => ({ server: 'server', client: 'client' }),
        async verifyDatabase(file) {
          checked.push(readFileSync(file, 'utf8').includes('wp_posts') ? 'restored' : '');
          return checked.at(-1) ?? '';
        },
        prepareRuntime: unavailable,
        php: async () => null,
        startPreview: unavailable,
      },
      showFolder() {},
      installLocal() {},
      openPreview: unavailable,
      closePreview() {},
    });
    return { root, backups, checked };
  }
  const place = () => ({ orgId: ids.org, siteId: ids.site });

  test('becomes a proven backup of all files and the database before an Action', async () => {
    const { siteFolder } = website;
    mkdirSync(join(siteFolder, 'wp-content/empty'));
    symlinkSync('/etc/hostname', join(siteFolder, 'wp-content/link'));
    const { backups, checked, root } = startBackups();
    let backup = '';
    await verifyForTask(backups, {
      ...place(),
      attempt: 'first',
      localFirst: false,
      signal,
      async onProgress({ saved }) {
        backup = saved?.backupDirectory ?? '';
      },
    });
    // Of the copy, and of the backup beside it.
    expect(checked).toEqual(['restored', 'restored']);
    const filesIn = (folder: string) =>
      readdirSync(folder, { recursive: true, withFileTypes: true })
        .filter((entry) => !entry.isSymbolicLink())
        .map(({ parentPath, name }) => relative(folder, join(parentPath, name)))
        .sort();
    const files = filesIn(siteFolder);
    expect(filesIn(join(backup, 'website'))).toEqual(files);
    for (const file of files.filter((name) => name.endsWith('.php')))
      if (!readFileSync(join(siteFolder, file)).equals(readFileSync(join(backup, 'website', file))))
        throw new Error(`${file} has another content.`);
    // The service keeps an export no longer than until the copy is saved.
    await expect.poll(() => readdirSync(exportFolder)).toEqual([]);
    await backups.stop();
    // The website's setup has a copy of its own.
    const again = startBackups(root).backups;
    const view = await again.handle({ ...place(), action: 'status' }, { kind: 'setup' });
    expect(view).toMatchObject({ job: null, ready: false });
  }, 120_000);

  test('ends with the access to the website, and nothing of it is kept', async () => {
    const { operationId } = await openExport();
    expect(readdirSync(exportFolder)).toContain(operationId);
    const { person } = website;
    await person.ask(websiteRequests.disable, { ...ids, body: { expectedRevision: 1 } });
    await expect.poll(() => readdirSync(exportFolder)).toEqual([]);
    await expect(openExport()).rejects.toThrow('(HTTP 409). Existing copies were preserved.');
    await person.ask(websiteRequests.restore, { ...ids, body: { expectedRevision: 2 } });
    // What is over is never made anew under its id: a copy would mix two states of the website.
    await expect(openExport(operationId)).rejects.toThrow('Begin a new copy.');
  }, 60_000);
});
