import { join } from 'node:path';
import { autoUpdater } from 'electron';
import { carriedExtension, createBrowserBridge, isExpected } from './browser-bridge/index.ts';
import { prepareBrightfenCore, prepareWindowsCore } from './context/runtime-content/index.ts';
import type { Place } from './place.ts';
import { chooseDesktopPlatform, createMacUpdater } from './platform/index.ts';

/** The record of the system that the app runs on, with what only this start can tell it. */
export function ownPlatform({ packaged, apiOrigin, resources }: Place) {
  const { TRELLANE_BROWSER_FOLDER: browserFolder, TRELLANE_OPENER: opener } = packaged
    ? {}
    : process.env;
  return {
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
    /** Otherwise the browser bridge waits for its first use. */
    servesBrowser: isExpected({ packaged, browserFolder }),
  };
}
