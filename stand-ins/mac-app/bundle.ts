import { basename, join } from 'node:path';

/** Where things lie in a packaged app, as macOS has them. */
export const bundlePlaces = (bundle: string) => ({
  program: join(bundle, 'Contents/MacOS', basename(bundle, '.app')),
  resources: join(bundle, 'Contents/Resources'),
  app: join(bundle, 'Contents/Resources/app'),
  description: join(bundle, 'Contents/Info.plist'),
  installer: join(bundle, 'Contents/Frameworks/Updater.framework/Resources/ShipIt'),
});

/** The packaged app to which a folder of sources belongs; nothing in development. */
export const bundleOf = (appFolder: string): string | undefined =>
  /^(.+\.app)\/Contents\/Resources\/app$/.exec(appFolder)?.[1];
