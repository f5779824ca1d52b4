import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { serveStatic } from '@hono/node-server/serve-static';
import type { Hono } from 'hono';

/** The addresses of the web page; it reads path, query and fragment itself. */
const PAGES = [
  '/',
  '/account',
  '/browser-extension',
  '/connectors',
  '/contact',
  '/hosting-connection',
  '/hostings',
  '/library',
  '/onboarding',
  '/schedules',
  '/settings',
  '/sign-in',
  '/sign-up',
  '/team',
  '/website-settings',
  '/websites',
];

/** Serves the window's web build from the folder it was built into. */
export const webBuild = (folder: string) => (app: Hono) => {
  const page = readPage(folder);
  for (const path of PAGES)
    app.get(path, (context) => {
      if (!page) return context.text('The web page is not built yet.', 503);
      context.header('Content-Security-Policy', page.policy);
      context.header('Cache-Control', 'no-cache');
      return context.html(page.text);
    });
  if (!page) return;
  app.get(
    '/assets/*',
    serveStatic({
      root: folder,
      // Their names change with their content.
      onFound: (_, context) =>
        context.header('Cache-Control', 'public, max-age=31536000, immutable'),
    }),
  );
};

function readPage(folder: string): { text: string; policy: string } | undefined {
  const file = join(folder, 'index.html');
  if (!existsSync(file)) return undefined;
  const text = readFileSync(file, 'utf8');
  const policy = /Content-Security-Policy"\s+content="([^"]+)"/.exec(text)?.[1] ?? '';
  return {
    // Its own files are named relative to the page, whose address may have any depth.
    text: text.replace('<head>', '<head><base href="/">'),
    policy: `${policy}; frame-ancestors 'none'`,
  };
}
