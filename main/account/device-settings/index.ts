import { existsSync } from 'node:fs';
import { mkdir, readFile, rm, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  type DeviceSettings,
  type DeviceSettingsUpdate,
  deviceSettings as deviceSettingsRecord,
  deviceSettingsUpdate,
} from '../../../shared/bridge/index.ts';
import { parsed } from '../../../shared/parsed.ts';
import { atomicFile, exclusiveQueue } from '../../base/files/index.ts';

/** The switches of this computer: the defaults until start-up has read their file. */
export function createDeviceSettings(
  /** Stands there for a signed-in person who approves every action themselves. Nobody else here takes that back. */
  ownApproval: () => string | undefined = () => undefined,
) {
  let file: string | undefined;
  let current: DeviceSettings = deviceSettingsRecord.parse({});
  const inOrder = exclusiveQueue();
  const autoPermissions = () => current.autoPermissions && !existsSync(ownApproval() ?? '');
  const deviceSettings = (): DeviceSettings => ({ ...current, autoPermissions: autoPermissions() });

  async function noteOwn({ autoPermissions }: DeviceSettingsUpdate) {
    const own = ownApproval();
    if (!own || autoPermissions === undefined) return;
    if (autoPermissions) return rm(own, { force: true });
    await mkdir(dirname(own), { recursive: true, mode: 0o700 });
    await writeFile(own, '');
  }

  return {
    /** Never fails: a file that cannot be used gives the defaults and stays as it is. */
    async initializeDeviceSettings(path: string) {
      file = path;
      const text = await readFile(path, 'utf8').catch(() => '');
      current = text ? readRecord(text) : deviceSettingsRecord.parse({});
    },
    deviceSettings,
    brightfenOnly: () => current.brightfenOnly,
    autoInstallUpdates: () => current.autoInstallUpdates,
    autoPermissions,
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
