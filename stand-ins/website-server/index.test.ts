import { existsSync, mkdtempSync, renameSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { expect, test } from 'vitest';
import { REAL_WEBSITE } from '../../shared/example-websites.ts';
import { startDatabase } from '../database.ts';
import { hasSshServer, installedWordPress, startExampleServers } from './index.ts';

const files = installedWordPress(resolve());

test.runIf(hasSshServer && files)(
  'a website that its owner has moved keeps its database, and none takes its place',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'example-'));
    const start = async () => {
      const servers = await startExampleServers({
        folder,
        wp: 'wp.js',
        sources: resolve('stand-ins/website-server'),
      });
      if (files) await servers.startRealWebsite(files);
      return servers;
    };
    await (await start()).close();
    const place = join(folder, 'home', REAL_WEBSITE);
    renameSync(place, `${place}-old`);
    const database = {
      folder: join(folder, 'database'),
      socket: join(mkdtempSync(join(tmpdir(), 'db-')), 'db.sock'),
    };
    const changed = await startDatabase(database);
    await changed.query('CREATE TABLE moving_in.kept (id INT)');
    await changed.close();

    await (await start()).close();
    const after = await startDatabase(database);
    expect(await after.query('SHOW TABLES FROM moving_in')).toBe('kept');
    await after.close();
    expect(existsSync(place)).toBe(false);
  },
);
