import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Hono } from 'hono';
import { html } from 'hono/html';
import { z } from 'zod';
import { parsedJson } from '../../shared/parsed.ts';
import { plainPage } from './plain-page.ts';

/** Where each system's releases are stated, and which of their files a person opens. */
const SYSTEMS = {
  mac: { statement: 'releases.json', installer: 'dmg' },
  windows: { statement: 'windows-releases.json', installer: 'exe' },
} as const;

const fileName = z.string().regex(/^[A-Za-z0-9_-][A-Za-z0-9._-]*$/);
const releases = z.object({
  rings: z.object({
    stable: z.object({ files: z.object({ dmg: fileName.optional(), exe: fileName.optional() }) }),
  }),
});

/** Leads whoever has no app yet to the installer of the release that is for everybody. */
export const installers = (folder: string) => (app: Hono) => {
  for (const [system, { statement, installer }] of Object.entries(SYSTEMS))
    app.get(`/download/${system}`, async (context) => {
      context.header('Cache-Control', 'no-cache');
      const text = await readFile(join(folder, statement), 'utf8').catch(() => '');
      const file = releases.safeParse(parsedJson(text)).data?.rings.stable.files[installer];
      if (file && existsSync(join(folder, file))) return context.redirect(`/updates/${file}`);
      return context.html(
        plainPage(
          'There is nothing to download yet',
          html`<p>This service has no installer for your system. Ask whoever invited you for the app.</p>`,
        ),
        404,
      );
    });
};
