import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { type Keeper, startKeeper } from '../../base/keeper/index.ts';
import {
  containedEnvironment,
  containedPhpProfile,
  disabledPhpFunctions,
  freePort,
  HOST_LOADERS,
  inReplacingOrder,
  isolatedSettings,
  phpSettings,
  replaceAddress,
} from '../contained-php/index.ts';
import {
  type CopyDatabaseRuntime,
  type CopyPreview,
  copyTree,
  type RestoredDatabase,
  type SiteCopyReceipt,
  verifySiteCopyReceipt,
} from '../jobs/index.ts';
import { previewPlugin, router } from './generated.ts';
import { checkHomepage, isHealthy } from './pages.ts';

interface PreviewParts {
  sandboxLauncher: string;
  wpCli: string;
  /** Restores a database and keeps its server for the work that is given to it. */
  verifyDatabase(
    sqlPath: string,
    runtime: CopyDatabaseRuntime,
    signal: AbortSignal,
    withRestoredDatabase: (restored: RestoredDatabase) => Promise<void>,
  ): Promise<string>;
}

interface PreviewOrder {
  receipt: SiteCopyReceipt;
  runtime: CopyDatabaseRuntime;
  php: string;
  /**
   * On its way to serve this is swapped for the preview's own signal, which the caller's signal
   * fires too.
   */
  signal: AbortSignal;
}

/** Makes what serves a copy as a website on this computer, from a copy of its own and without any way outside. */
export const createCopyPreviews =
  (parts: PreviewParts) =>
  async (order: PreviewOrder): Promise<CopyPreview> => {
    const { receipt, signal } = order;
    signal.throwIfAborted();
    await verifySiteCopyReceipt(receipt, signal);
    const ending = new AbortController();
    const stop = () => ending.abort();
    signal.addEventListener('abort', stop, { once: true });
    // A listener added after the abort is never called, and the signal may have fired while the
    // receipt was being verified.
    if (signal.aborted) stop();

    let opened = (_url: string) => {};
    const url = new Promise<string>((resolve) => {
      opened = resolve;
    });
    // Not awaited here, as it settles only when the preview is over. A failure also fires the
    // signal, so alive turns false.
    const ended = serve(parts, { ...order, signal: ending.signal }, { opened, stop }).finally(
      () => {
        stop();
        signal.removeEventListener('abort', stop);
      },
    );
    try {
      // The address promise never rejects, so the race needs the end of serve to settle when no
      // address comes. The race also takes up a rejection that arrives after the address has won.
      return {
        url: await Promise.race([url, ended.then(failed)]),
        alive: () => !ending.signal.aborted,
        // Resolves once serve has cleaned up. An abort can make serve reject, which is no failure
        // for whoever asked it to stop.
        async stop() {
          stop();
          await ended.catch(() => {});
        },
      };
    } catch {
      return failed();
    }
  };

function failed(): never {
  throw new Error(
    'The isolated local WordPress preview needs attention. Your backup was preserved.',
  );
}

interface Owner {
  opened(url: string): void;
  /** Fires the signal of the preview. */
  stop(): void;
}

/** Serves until the signal fires; then nothing of it is left. */
async function serve(parts: PreviewParts, order: PreviewOrder, owner: Owner) {
  const { receipt, runtime, signal } = order;
  const keeper = await startKeeper('/tmp/trellane-wp-');
  try {
    const site = join(keeper.folder, 'site');
    await copyTree(join(receipt.workingDirectory, 'website'), site, signal);
    // Asked a second time because the first check says nothing about changes made while the files
    // were being copied.
    await verifySiteCopyReceipt(receipt, signal);
    const backup = join(receipt.backupDirectory, receipt.database.path);
    await parts.verifyDatabase(backup, runtime, signal, (restored) =>
      serveWith(restored, { ...parts, ...order, keeper, site }, owner),
    );
  } finally {
    await keeper.end();
  }
}

async function serveWith(
  restored: RestoredDatabase,
  preview: PreviewParts & PreviewOrder & { keeper: Keeper; site: string },
  { opened, stop }: Owner,
) {
  const { keeper, site, php, signal, sandboxLauncher, wpCli, receipt } = preview;
  const { folder } = keeper;
  const prefix = await tablePrefix(restored);
  const port = await freePort();
  const url = `http://127.0.0.1:${port}`;
  // Goes into the plugin's path and its answer, so another server that happens to hold the port
  // isn't taken for this preview.
  const nonce = randomUUID();
  await writeGenerated({ restored, site, folder, prefix, url, nonce });

  const profile = containedPhpProfile({
    php,
    files: [wpCli],
    work: folder,
    databaseSocket: restored.socket,
    port,
  });
  const command = [sandboxLauncher, '-p', profile, php, '-n'];
  const known = receipt.address ? [receipt.address] : [];
  // Home, siteurl and the receipt can give up to three addresses. Each is replaced in turn, with
  // 120 seconds of its own, after the generated settings point at the restored database.
  for (const address of inReplacingOrder([...(await storedAddresses(restored, prefix)), ...known]))
    await replaceAddress(address, url, {
      command,
      wpCli,
      site,
      work: folder,
      milliseconds: 120_000,
      signal,
    });

  const server = keeper.start(
    [...command, ...serverArguments(folder, site, port)],
    containedEnvironment(folder),
  );
  void server.ended.then(stop);
  const deadline = Date.now() + 45_000;
  // isHealthy turns an abort into false as well, hence the check of the signal inside. The
  // deadline is looked at only between attempts: one begun at 44.9 seconds may still succeed
  // within its 3 seconds.
  while (!(await isHealthy(url, nonce, signal))) {
    signal.throwIfAborted();
    if (Date.now() > deadline) throw new Error('The isolated WordPress preview could not start.');
    await pause(200, undefined, { signal });
  }
  // The health answer exits at wp_loaded, before a theme has drawn anything, so a real page is
  // asked for too.
  await checkHomepage(url, signal);
  opened(url);
  // Staying here keeps the folder and the database in place. Waiting on a signal that has already
  // fired would never end.
  if (!signal.aborted) await once(signal, 'abort');
}

/** By which the website's tables are known; a database that holds more than one website is refused. */
async function tablePrefix({ query }: RestoredDatabase): Promise<string> {
  const tables = new Set((await query('SHOW TABLES')).split('\n'));
  // With wp_options, wp_posts and wp_users the prefix is wp_. A plugin's wp_shop_options yields
  // wp_shop_, which drops out for want of wp_shop_posts.
  const prefixes = [...tables]
    .map((name) => /^(\w+_)options$/.exec(name)?.[1] ?? '')
    .filter((prefix) => prefix && tables.has(`${prefix}posts`) && tables.has(`${prefix}users`));
  const [prefix] = prefixes;
  if (!prefix || prefixes.length > 1 || tables.has(`${prefix}blogs`))
    throw new Error('This local preview requires a single WordPress installation.');
  return prefix;
}

/** The addresses under which the database knows the website. Its settings may have had another one. */
async function storedAddresses({ query }: RestoredDatabase, prefix: string): Promise<string[]> {
  const values = await query(
    `SELECT option_value FROM \`${prefix}options\` WHERE option_name IN ('home', 'siteurl')`,
  );
  const addresses = values.split('\n').filter(Boolean);
  // A value that is no absolute URL makes the constructor throw, so the preview fails instead of
  // leaving that address unreplaced.
  for (const address of addresses) {
    const { protocol, username, password } = new URL(address);
    if (!['http:', 'https:'].includes(protocol) || username || password)
      throw new Error('The copied website URL could not be verified.');
  }
  return addresses;
}

async function writeGenerated(made: {
  restored: RestoredDatabase;
  site: string;
  folder: string;
  prefix: string;
  url: string;
  nonce: string;
}) {
  const { restored, site, folder, prefix, url, nonce } = made;
  const { database, socket } = restored;
  const settings = join(site, 'wp-config.php');
  const plugins = join(site, 'wp-content/mu-plugins');
  // The wx flag refuses a file that exists, so the copied wp-config.php has to be removed first.
  const create = (file: string, text: string) => writeFile(file, text, { flag: 'wx', mode: 0o600 });
  for (const file of [settings, ...HOST_LOADERS.map((name) => join(site, 'wp-content', name))])
    await rm(file, { force: true });
  const account = { name: database, user: 'root', password: '', socket };
  await create(
    settings,
    isolatedSettings({ database: account, prefix, url, secret: randomUUID() }),
  );
  await mkdir(plugins, { recursive: true, mode: 0o700 });
  // WordPress loads must-use plugins in order of their names; the zeros put this one ahead of
  // copied ones that sort later.
  await create(join(plugins, `000-trellane-${nonce}.php`), previewPlugin(url, nonce));
  await create(join(folder, 'router.php'), router(site));
}

const serverArguments = (folder: string, site: string, port: number) => [
  ...phpSettings({
    display_errors: 0,
    log_errors: 0,
    expose_php: 0,
    disable_functions: `${disabledPhpFunctions},putenv`,
    'ffi.enable': 0,
    allow_url_fopen: 0,
    allow_url_include: 0,
    'session.save_path': folder,
  }),
  '-S',
  `127.0.0.1:${port}`,
  '-t',
  site,
  join(folder, 'router.php'),
];
