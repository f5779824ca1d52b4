import { existsSync } from 'node:fs';
import { serveStatic } from '@hono/node-server/serve-static';
import type { Hono } from 'hono';

const PLACE = '/updates/browser-bridge';

/** Hands out the packed browser extension. The app takes only the package that it was built with. */
export const extensionPackages = (folder: string) => (app: Hono) => {
  if (!existsSync(folder)) return;
  app.get(
    `${PLACE}/:package{[a-z0-9.-]+\\.zip}`,
    serveStatic({ root: folder, rewriteRequestPath: (path) => path.slice(PLACE.length) }),
  );
};
