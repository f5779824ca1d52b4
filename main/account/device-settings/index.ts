import { existsSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type DeviceSettings,
  type DeviceSettingsUpdate,
  deviceSettings as deviceSettingsRecord,
  deviceSettingsUpdate,
} from '../../../shared/bridge/index.ts';
import { parsed } from '../../../shared/parsed.ts';
import { atomicFile, exclusiveQueue } from '../../base/files/index.ts';

/** What people choose here to be on the safe side, and the file that says so of one of them. */
const CAREFUL = [
  { name: 'autoPermissions', choice: false, file: 'approves-every-action' },
  { name: 'brightfenOnly', choice: true, file: 'leaves-own-setup-out' },
] as const;

/** The switches of this computer: the defaults until start-up has read their file. */
export function createDeviceSettings(
  /** Of whom this computer works for. What they have chosen to be on the safe side nobody else here takes back. */
  personalFolder: () => string | undefined = () => undefined,
) {
  let file: string | undefined;
  let current: DeviceSettings = deviceSettingsRecord.parse({});
  const inOrder = exclusiveQueue();

  function deviceSettings(): DeviceSettings {
    const settings = { ...current };
    const folder = personalFolder();
    for (const { name, choice, file: own } of CAREFUL)
      if (folder && existsSync(join(folder, own))) settings[name] = choice;
    return settings;
  }

  async function noteOwn(change: DeviceSettingsUpdate) {
    const folder = personalFolder();
    if (!folder) return;
    for (const { name, choice, file: own } of CAREFUL) {
      if (change[name] === undefined) continue;
      await mkdir(folder, { recursive: true, mode: 0o700 });
      if (change[name] === choice) await writeFile(join(folder, own), '');
      else await rm(join(folder, own), { force: true });
    }
  }

  return {
    /** Never fails: a file that cannot be used gives the defaults and stays as it is. */
    async initializeDeviceSettings(path: string) {
      file = path;
      const text = await readFile(path, 'utf8').catch(() => '');
      current = text ? readRecord(text) : deviceSettingsRecord.parse({});
    },
    deviceSettings,
    brightfenOnly: () => deviceSettings().brightfenOnly,
    autoInstallUpdates: () => current.autoInstallUpdates,
    autoPermissions: () => deviceSettings().autoPermissions,
    async saveDeviceSettings(update: DeviceSettingsUpdate): Promise<DeviceSettings> {
      const target = file;
      if (!target) throw new Error('Device settings are not ready yet.');
      const change = parsed(deviceSettingsUpdate, update);
      return inOrder(async () => {
        const next = deviceSettingsRecord.parse({ ...current, ...change });
        await atomicFile(target, `${JSON.stringify(next, null, 2)}\n`);
        current = next;
        await noteOwn(change);
        return deviceSettings();
      });
    },
  };
}

function readRecord(text: string): DeviceSettings {
  try {
    return deviceSettingsRecord.parse(JSON.parse(text));
  } catch {
    return deviceSettingsRecord.parse({});
  }
}
