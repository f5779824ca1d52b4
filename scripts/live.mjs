// What `npm run dev` adds to `npm start`: the window's page as its files stand, and programs that follow theirs.
import { randomUUID } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import tailwind from '@tailwindcss/vite';
import react from '@vitejs/plugin-react';
import { createServer } from 'vite';
import { buildSide } from './build.mjs';
import { plugins } from './plugins.mjs';
import { root } from './set-up.mjs';

/** Serves a page of `renderer/`, in which changes show as they are saved. */
export async function servePage(name, port) {
  const nonce = randomUUID();
  const folder = join(root, 'renderer');
  const server = await createServer({
    root: folder,
    configFile: false,
    logLevel: 'error',
    plugins: [...plugins, liveTexts, sharedCode, react(), tailwind(), pageOf(nonce)],
    html: { cspNonce: nonce },
    build: { rolldownOptions: { input: join(folder, name) } },
    // As single files, what all rooms share would exist twice once something in it has changed.
    experimental: { bundledDev: true },
    server: { host: '127.0.0.1', port, strictPort: true },
  });
  await server.listen();
  return { address: new URL(name, server.resolvedUrls.local[0]).href, watcher: server.watcher };
}

/**
 * The page's own policy lets no script in that stands in the page, as the one does that brings changes. A window that
 * opens anew, as what the app is made of has changed, shows what it showed before.
 */
const pageOf = (nonce) => ({
  name: 'development-page',
  transformIndexHtml: {
    order: 'pre',
    handler: (page) =>
      page
        .replace("default-src 'self';", `$& script-src 'self' 'nonce-${nonce}';`)
        .replace('<head>', `$&<script nonce="${nonce}">(${keepPlace})('${nonce}')</script>`),
  },
});

/** Runs in the page. Only what this start of `npm run dev` has shown counts. */
function keepPlace(start) {
  const name = 'development-place';
  const [of, hash] = (localStorage.getItem(name) ?? '').split(' ');
  if (!location.hash && of === start && hash) history.replaceState(null, '', hash);
  navigation.addEventListener('currententrychange', () =>
    localStorage.setItem(name, `${start} ${location.hash}`),
  );
}

/** Puts changed texts in the place of those that are shown: everything is made with them, so the page would load anew. */
const liveTexts = {
  name: 'live-texts',
  enforce: 'pre',
  transform: (code, id) =>
    /\/locales\/(en|uk)\/(?!index)\w+\.ts$/.test(id)
      ? `${code.replace('export default {', 'const texts = {')}
         export default texts;
         Object.assign((import.meta.hot.data.shown ??= texts), texts);
         import.meta.hot.accept();
         dispatchEvent(new Event('texts-changed'));`
      : undefined,
};

/** What all rooms share was there before the page: made anew beneath it, rooms would no longer find one another. */
const sharedCode = {
  name: 'shared-code',
  enforce: 'pre',
  transform: (code, id) =>
    id.startsWith(join(root, 'shared') + sep) && id.endsWith('.ts')
      ? `${code}\nimport.meta.hot?.accept(() => location.reload());`
      : undefined,
};

/**
 * What each program is made of. Texts are left out: the window shows a new one at once, and the app, which says few of
 * them itself, would restart at every word.
 */
const PROGRAMS = {
  app: {
    folders: ['main', 'bridge', 'shared', 'content'],
    built: { main: 'index.js', bridge: 'index.cjs' },
  },
  cloud: { folders: ['cloud', 'shared', 'content'], built: { cloud: 'index.js' } },
};

/** Builds a program again when its files change, and has it begin anew if it has become another. */
export function followFiles(watcher, name, renew) {
  const { folders, built } = PROGRAMS[name];
  const code = () =>
    Object.entries(built).map(([side, file]) =>
      readFileSync(join(root, 'dist', side, file), 'utf8'),
    );
  let isAwaited = false;
  let building = Promise.resolve();
  watcher.add(folders.map((folder) => join(root, folder)));
  watcher.on('all', (_event, file) => {
    const [folder] = relative(root, file).split(sep);
    if (isAwaited || !folders.includes(folder) || file.includes('.test.')) return;
    isAwaited = true;
    building = building.then(async () => {
      // Several files are often saved at once.
      await pause(50);
      isAwaited = false;
      const before = code().join();
      try {
        await Promise.all(Object.keys(built).map((side) => buildSide(side, { keepOld: true })));
        if (code().join() !== before) renew();
      } catch (error) {
        console.error(error.message);
      }
    });
  });
}
