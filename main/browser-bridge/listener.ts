import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { BrowserBroker } from './broker.ts';
import { writeHostManifest, writeLauncher } from './native-host.ts';
import { allowedIds, type Extension } from './release.ts';
import { updatePreparedExtensions } from './update.ts';

const WAIT_FOR_BROWSER = 120_000;
const UPDATE_LIMIT = 45_000;
/** The shortest that a system allows for the path of a socket, with some room. */
const LONGEST_SOCKET_PATH = 100;

interface ListenerOptions {
  packaged: boolean;
  /** Where the socket, the launcher and the prepared packages lie. */
  folder: string;
  /** The user folder of the browser. */
  browserFolder: string;
  /** Whether that browser shall find this app; otherwise a developer leads it here by hand. */
  announced: boolean;
  executable: string;
  hostScript: string;
  extension: Extension;
}

/** Makes the app reachable for its extension. */
export async function initialize(options: ListenerOptions): Promise<BrowserBroker> {
  const { packaged, folder, extension, executable, hostScript } = options;
  const { release, identity } = extension;
  if (packaged)
    await updatePreparedExtensions(folder, release, AbortSignal.timeout(UPDATE_LIMIT)).catch(() =>
      console.warn('Browser Bridge package update unavailable; retaining installed package.'),
    );
  const socketPath = join(folder, 'trellane.sock');
  if (Buffer.byteLength(socketPath) > LONGEST_SOCKET_PATH)
    throw new Error('The browser bridge location is unsupported on this computer.');
  const extensionIds = allowedIds(extension);
  const broker = new BrowserBroker(
    socketPath,
    identity.storeExtensionId,
    WAIT_FOR_BROWSER,
    extensionIds,
    release.version,
  );
  await broker.start();
  try {
    const launcher = join(folder, 'native-host.sh');
    await writeLauncher(launcher, { executable, script: hostScript, socketPath, extensionIds });
    const hosts = join(options.browserFolder, 'NativeMessagingHosts');
    await mkdir(hosts, { recursive: true });
    if (options.announced) await writeHostManifest(hosts, launcher, extensionIds);
    return broker;
  } catch (error) {
    await broker.close();
    throw error;
  }
}
