import { randomUUID } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { cloudCopySource } from '../main/website-backups/cloud-source.ts';
import { createCopyRequest } from '../main/website-backups/index.ts';
import { copyRequests, copySource, filled, websiteRequests } from '../shared/cloud/index.ts';
import { hasRealWebsite, type RealWebsite, startRealWebsite } from './support/real-website.ts';

async function all<Item>(items: AsyncIterable<Item> | undefined): Promise<Item[]> {
  const found: Item[] = [];
  for await (const item of items ?? []) found.push(item);
  return found;
}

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

  test('holds all files and the database, as they are on the server', async () => {
    mkdirSync(join(website.siteFolder, 'wp-content/empty'));
    symlinkSync('/etc/hostname', join(website.siteFolder, 'wp-content/link'));
    const { snapshot } = await openExport();
    const paths: string[] = [];
    const folders = await all(snapshot.directories);
    let bytes = 0;
    for await (const file of snapshot.files) {
      const content = Buffer.concat(
        file.bytes instanceof Uint8Array ? [file.bytes] : await all(file.bytes),
      );
      if (!content.equals(readFileSync(join(website.siteFolder, file.path))))
        throw new Error(`${file.path} has another content.`);
      paths.push(file.path);
      bytes += content.length;
    }
    const database = Buffer.concat(
      await all((await snapshot.database(signal)) as AsyncIterable<Uint8Array>),
    );
    const there = readdirSync(website.siteFolder, { recursive: true, withFileTypes: true });
    expect(paths).toHaveLength(there.filter((entry) => entry.isFile()).length);
    expect(folders).toContain('wp-content/empty');
    expect(snapshot.expectedBytes).toBe(bytes + database.length);
    expect(database.toString()).toMatch(/CREATE TABLE `wp_posts`[\s\S]*Dump completed/);
    expect(await snapshot.currentRevision(signal)).toBe(snapshot.revision);
  }, 60_000);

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
