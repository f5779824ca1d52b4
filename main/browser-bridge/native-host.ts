import { join } from 'node:path';
import { NATIVE_HOST } from '../../shared/browser-bridge.ts';
import { atomicFile, atomicProgram } from '../base/files/index.ts';

interface Launcher {
  /** The app's own program, which also runs scripts. */
  executable: string;
  script: string;
  socketPath: string;
  extensionIds: readonly string[];
}

/** Writes what the browser starts for its extension. It always leads to the app that ran last. */
export async function writeLauncher(path: string, launcher: Launcher): Promise<void> {
  const { executable, script, socketPath, extensionIds } = launcher;
  const words = [executable, script, socketPath, extensionIds.join(',')].map(quoted);
  await atomicProgram(
    path,
    `#!/bin/sh\nexport ELECTRON_RUN_AS_NODE=1\nexec ${words.join(' ')} "$@"\n`,
  );
}

const quoted = (word: string) => `'${word.replaceAll("'", "'\\''")}'`;

/** Tells a browser, in its folder of such programs, how our extension reaches the app. */
export async function writeHostManifest(
  hosts: string,
  launcher: string,
  extensionIds: readonly string[],
): Promise<void> {
  const manifest = {
    name: NATIVE_HOST,
    description: 'Trellane by Brightfen browser connection',
    path: launcher,
    type: 'stdio',
    allowed_origins: extensionIds.map((id) => `chrome-extension://${id}/`),
  };
  await atomicFile(join(hosts, `${NATIVE_HOST}.json`), `${JSON.stringify(manifest, null, 2)}\n`);
}
