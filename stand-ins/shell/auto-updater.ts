import { spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { bundleOf, bundlePlaces } from '../mac-app/bundle.ts';
import type { Installation } from '../mac-app/installation.ts';
import { isSignedLike } from '../mac-app/signature.ts';
import { app } from './app.ts';

interface Feed {
  url: string;
  headers?: Record<string, string>;
}

/** The system's own updater, as macOS has it: it takes what our signer has signed, and installs it after the app. */
class AutoUpdaterStandIn extends EventEmitter {
  #feed?: Feed;
  #installation?: Installation;

  setFeedURL(feed: Feed) {
    this.#feed = feed;
  }

  checkForUpdates() {
    this.#fetch().then(
      () => this.emit('update-downloaded', {}),
      (error) => this.emit('error', error),
    );
  }

  quitAndInstall() {
    if (!this.#installation) return void this.emit('error', new Error('No update available'));
    this.#order({ ...this.#installation, reopen: process.argv.slice(2) });
    app.quit();
  }

  async #fetch() {
    const bundle = bundleOf(app.getAppPath());
    if (!bundle || !this.#feed)
      throw new Error('Could not get code signature for running application');
    const { url, headers } = this.#feed;
    const release = (await (await fetch(url, { headers })).json()) as { url: string };
    const content = new Uint8Array(await (await fetch(release.url)).arrayBuffer());
    // Beside the app, as only there a rename puts it in place.
    const folder = mkdtempSync(`${bundle}.update-`);
    const update = await unpacked(content, folder);
    if (!isSignedLike(bundle, update)) {
      rmSync(folder, { recursive: true });
      throw new Error('Code signature did not pass validation: code requirement not satisfied');
    }
    const isFirst = !this.#installation;
    this.#order({ process: process.pid, bundle, update });
    if (isFirst) startInstaller(bundle);
  }

  /** The installer reads it once the app has quit. */
  #order(installation: Installation) {
    this.#installation = installation;
    const file = orderOf(installation.bundle);
    writeFileSync(`${file}.new`, JSON.stringify(installation));
    renameSync(`${file}.new`, file);
  }
}

const orderOf = (bundle: string) => `${bundle}.installation`;

function startInstaller(bundle: string) {
  const { program, description, installer } = bundlePlaces(bundle);
  const identifier = /<key>CFBundleIdentifier<\/key>\s*<string>([^<]+)/.exec(
    readFileSync(description, 'utf8'),
  )?.[1];
  spawn(program, [installer, `${identifier}.ShipIt`, orderOf(bundle)], {
    detached: true,
    stdio: 'ignore',
    env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' },
  }).unref();
}

async function unpacked(content: Uint8Array, folder: string): Promise<string> {
  const { unzipSync } = await import('fflate');
  const files = Object.entries(unzipSync(content)).filter(([name]) => !name.endsWith('/'));
  for (const [name, data] of files) {
    const path = join(folder, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, data, { mode: 0o755 });
  }
  return join(folder, files[0]?.[0].split('/')[0] ?? '');
}

export const autoUpdater = new AutoUpdaterStandIn();
