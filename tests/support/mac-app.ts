import { createHash, createPublicKey, type KeyObject } from 'node:crypto';
import {
  chmodSync,
  cpSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import { fileURLToPath } from 'node:url';
import { zipSync } from 'fflate';
import { bundlePlaces } from '../../stand-ins/mac-app/bundle.ts';
import { signBundle } from '../../stand-ins/mac-app/signature.ts';

const root = fileURLToPath(new URL('../../', import.meta.url));

/** Lays out the built program as a packaged app of a system, with the shell that this one has. */
export function layOutApp(bundle: string, version: string, systemName: 'darwin' | 'win32') {
  const places = bundlePlaces(bundle);
  const { program, resources, app } = places;
  for (const path of [dirname(program), app]) mkdirSync(path, { recursive: true });
  for (const side of ['main', 'bridge', 'renderer', 'node_modules'])
    cpSync(join(root, 'dist', side), join(app, 'dist', side), {
      recursive: true,
      filter: (file) => !file.endsWith('.map'),
    });
  // Which system it is made for is decided here, and by nothing outside.
  for (const file of readdirSync(join(app, 'dist/main'), { recursive: true, encoding: 'utf8' })) {
    const path = join(app, 'dist/main', file);
    if (!path.endsWith('.js')) continue;
    const code = readFileSync(path, 'utf8').replaceAll('process.platform', `"${systemName}"`);
    writeFileSync(path, code);
  }
  cpSync(join(root, 'resources/browser-bridge'), join(resources, 'browser-bridge'), {
    recursive: true,
  });
  const { name, productName } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
  writeFileSync(
    join(app, 'package.json'),
    JSON.stringify({ name, productName, version, type: 'module' }),
  );
  writeFileSync(join(resources, 'app-update.yml'), 'updaterCacheDirName: trellane-updater\n');
  writeFileSync(
    program,
    `#!/bin/sh
# A packaged app is deaf to these.
unset NODE_OPTIONS NODE_EXTRA_CA_CERTS
[ "$ELECTRON_RUN_AS_NODE" ] && exec '${process.execPath}' "$@"
exec '${process.execPath}' "$(dirname "$0")/../Resources/app/dist/main/index.js" "$@"
`,
  );
  chmodSync(program, 0o755);
  return places;
}

/** The built program as a packaged app of macOS. */
export function packageMacApp(folder: string, version: string, key: KeyObject): string {
  const bundle = join(folder, 'Trellane by Brightfen.app');
  const { description, installer } = layOutApp(bundle, version, 'darwin');
  writeFileSync(
    description,
    `<plist><dict><key>CFBundleIdentifier</key><string>app.brightfen.trellane</string>
<key>CFBundleShortVersionString</key><string>${version}</string></dict></plist>\n`,
  );
  mkdirSync(dirname(installer), { recursive: true });
  cpSync(join(root, 'dist/mac-app/ship-it.js'), installer);
  signBundle(bundle, key, createPublicKey(key));
  return bundle;
}

/** Nothing while the system's installer puts the next version in its place: then nobody can start it. */
export function installedVersion(bundle: string): string | undefined {
  const { app } = bundlePlaces(bundle);
  if (existsSync(app)) return JSON.parse(readFileSync(join(app, 'package.json'), 'utf8')).version;
}

/** Where an app lies before it is started: what it shares with this folder's packages is found from there. */
export function applicationsFolder(folder: string) {
  mkdirSync(folder, { recursive: true });
  symlinkSync(join(root, 'node_modules'), join(folder, 'node_modules'));
  return folder;
}

/** Puts a packaged app into the service's folder of releases, as the newest of its channel. */
export function publishMacApp(updates: string, bundle: string, version: string) {
  const names = { zip: `Trellane-${version}.zip`, dmg: `Trellane-${version}.dmg` };
  const files = readdirSync(bundle, { recursive: true, withFileTypes: true })
    .filter((entry) => entry.isFile())
    .map((entry) => join(entry.parentPath, entry.name));
  const archive = zipSync(
    Object.fromEntries(
      files.map((file) => [
        join(basename(bundle), relative(bundle, file)),
        new Uint8Array(readFileSync(file)),
      ]),
    ),
    { level: 1 },
  );
  writeFileSync(join(updates, names.zip), archive);
  writeFileSync(join(updates, names.dmg), 'image');
  const described = Object.values(names).map((name) => {
    const content = readFileSync(join(updates, name));
    const sha512 = createHash('sha512').update(content).digest('base64');
    return { url: name, sha512, size: content.length };
  });
  writeFileSync(
    join(updates, 'latest-mac.yml'),
    JSON.stringify({ version, releaseNotes: `# ${version}\n\nBetter.`, files: described }),
  );
  const entry = { version, signed: true, files: names };
  writeFileSync(join(updates, 'releases.json'), JSON.stringify({ rings: { stable: entry } }));
}
