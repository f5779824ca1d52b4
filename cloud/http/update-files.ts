import { mkdirSync } from 'node:fs';
import { serveStatic } from '@hono/node-server/serve-static';
import type { Hono } from 'hono';

const PLACE = '/updates';

/** Hands out the released versions of the app, and the files that say which of them an app may install. */
export const updateFiles = (folder: string) => (app: Hono) => {
  mkdirSync(folder, { recursive: true });
  app.get(
    `${PLACE}/:file{[A-Za-z0-9_-][A-Za-z0-9._-]*}`,
    serveStatic({
      root: folder,
      rewriteRequestPath: (path) => path.slice(PLACE.length),
      // A release can be withdrawn at any moment.
      onFound: (_, context) => context.header('Cache-Control', 'no-cache'),
    }),
  );
};
