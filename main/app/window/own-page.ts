import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { protocol } from 'electron';

const SCHEME = 'trellane-window';

/** Where the window's page stands. As a file it could read every other file of this computer. */
export const OWN_PAGE = `${SCHEME}://app/index.html`;

/** Has the browser treat the page's address like one of the web. Counts only before the shell is ready. */
export function announceOwnPage() {
  protocol.registerSchemesAsPrivileged([
    { scheme: SCHEME, privileges: { standard: true, secure: true, codeCache: true } },
  ]);
}

/** Serves the page and what belongs to it, out of this folder alone, once everything is there that the page may ask. */
export function serveOwnPage(folder: string, ready: () => Promise<unknown>) {
  protocol.handle(SCHEME, async ({ url }) => {
    await ready();
    const [path = '', ending = ''] = PATH.exec(new URL(url).pathname) ?? [];
    const type = TYPES[ending];
    const file = type && (await readFile(join(folder, path)).catch(() => undefined));
    return file
      ? new Response(file, { headers: { 'Content-Type': type } })
      : new Response(null, { status: 404 });
  });
}

/** Names as the build gives them: none leads out of the folder, on any system. */
const PATH = /^(?:\/[\w-]+)+\.(\w+)$/;

const TYPES: Readonly<Record<string, string>> = {
  html: 'text/html; charset=utf-8',
  js: 'text/javascript; charset=utf-8',
  css: 'text/css; charset=utf-8',
  svg: 'image/svg+xml',
  webp: 'image/webp',
  woff2: 'font/woff2',
};
