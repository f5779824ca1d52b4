import { randomUUID } from 'node:crypto';
import {
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
} from 'node:fs';
import { join } from 'node:path';
import { serveStatic } from '@hono/node-server/serve-static';
import type { Context, Hono } from 'hono';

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

const DAY = 24 * 60 * 60_000;
const MONTH = 30 * DAY;

/**
 * Serves the window's web build from the folder it was built into. Its files are also kept in the other folder: during
 * an update, and in a browser that was open before it, pages ask for those of another version. What is added to the
 * service after this is not found.
 */
export const webBuild = (folder: string, keptFolder?: string) => (app: Hono) => {
  const page = readPage(folder);
  let keptAt = 0;
  /** What people open now has to outlast a month from today, however long ago the service was started. */
  const keep = () => {
    if (!page || !keptFolder || Date.now() - keptAt < DAY) return;
    keptAt = Date.now();
    try {
      keepFiles(join(folder, 'assets'), join(keptFolder, 'assets'));
    } catch (error) {
      // The page itself needs none of it.
      console.error('Files of the window for the next version:', error);
    }
  };
  keep();
  const show = (context: Context, status: 200 | 404) => {
    if (!page) return context.text('The web page is not built yet.', 503);
    keep();
    context.header('Content-Security-Policy', page.policy);
    context.header('Cache-Control', 'no-cache');
    return context.html(page.text, status);
  };
  for (const path of PAGES) app.get(path, (context) => show(context, 200));
  if (!page) return;
  for (const root of keptFolder ? [folder, keptFolder] : [folder])
    app.get(
      '/assets/*',
      serveStatic({
        root,
        // Their names change with their content.
        onFound: (_, context) =>
          context.header('Cache-Control', 'public, max-age=31536000, immutable'),
      }),
    );
  // Whoever follows an old or mistyped link is led on by the page.
  app.get('*', (context, next) => {
    const { path } = context.req;
    const isFollowed = context.req.header('sec-fetch-dest') === 'document';
    return isFollowed && !path.startsWith('/api/') ? show(context, 404) : next();
  });
};

function keepFiles(from: string, to: string) {
  mkdirSync(to, { recursive: true });
  const now = new Date();
  for (const name of readdirSync(from)) {
    const kept = join(to, name);
    if (!existsSync(kept)) {
      // Another instance may hand it out at this moment, or place the same one.
      const own = `${kept}.${randomUUID()}`;
      copyFileSync(join(from, name), own);
      renameSync(own, kept);
    }
    utimesSync(kept, now, now);
  }
  for (const name of readdirSync(to)) {
    const kept = statSync(join(to, name), { throwIfNoEntry: false });
    if (kept && +now - kept.mtimeMs > MONTH) rmSync(join(to, name), { force: true });
  }
}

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
