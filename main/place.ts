import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { app, autoUpdater } from 'electron';
import { SCHEME } from '../shared/product.ts';
import { carriedExtension, createBrowserBridge, isExpected } from './browser-bridge/index.ts';
import { prepareBrightfenCore, prepareWindowsCore } from './context/runtime-content/index.ts';
import { chooseDesktopPlatform, createMacUpdater } from './platform/index.ts';
import { cloudOrigin, userDataFolder } from './start-values.ts';

export type Place = ReturnType<typeof place>;

/** Reads where the app runs, and names it to the shell. */
export function place() {
  const packaged = app.isPackaged;
  const userData = userDataFolder({
    chosen: app.commandLine.getSwitchValue('user-data-dir'),
    applicationData: app.getPath('appData'),
    packaged,
  });
  app.setPath('userData', userData);
  app.setName(packaged ? 'Trellane by Brightfen' : 'Trellane by Brightfen Dev');
  // The name that the installer gives to the app's icon; under another, its window would stand beside that icon.
  if (packaged && process.platform === 'win32') app.setAppUserModelId(SCHEME);
  const apiOrigin = cloudOrigin(process.env.TRELLANE_API_ORIGIN);
  const { TRELLANE_BROWSER_FOLDER: browserFolder, TRELLANE_OPENER: opener } = packaged
    ? {}
    : process.env;
  const resources = packaged
    ? process.resourcesPath
    : fileURLToPath(new URL('../../resources', import.meta.url));
  return {
    packaged,
    appVersion: app.getVersion(),
    platform: chooseDesktopPlatform(
      { systemName: process.platform, packaged, environment: process.env },
      {
        sealedCore: { prepare: prepareBrightfenCore },
        windowsCore: { prepare: prepareWindowsCore },
        macUpdater: createMacUpdater({
          onPackageVerified: (callback) => autoUpdater.on('update-downloaded', callback),
          executable: process.execPath,
          launchArguments: process.argv,
        }),
        browserBridge: createBrowserBridge({
          packaged,
          executable: process.execPath,
          hostScript: join(resources, 'browser-bridge/host.mjs'),
          extension: carriedExtension(apiOrigin),
          browserFolder,
          opener,
        }),
      },
    ),
    /** Every file that the app keeps lies in the profile folder. */
    profileFile: (name: string) => join(userData, name),
    userData,
    apiOrigin,
    /** Below it lie the app's released versions. */
    updateFeed: (process.env.TRELLANE_UPDATE_FEED || `${apiOrigin}/updates`).replace(/\/+$/, ''),
    /** Otherwise the browser bridge waits for its first use. */
    servesBrowser: isExpected({ packaged, browserFolder }),
    pageFolder: fileURLToPath(new URL('../renderer', import.meta.url)),
    developmentPage: packaged ? undefined : process.env.TRELLANE_DEV_PAGE || undefined,
    bridgeScript: fileURLToPath(new URL('../bridge/index.cjs', import.meta.url)),
  };
}
