// Builds the browser extension and packs it. The app carries a description of exactly this package, as
// the module 'virtual:extension-release': it takes no other one from the service.
import { createHash } from 'node:crypto';
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, extname, join, sep } from 'node:path';
import { fileURLToPath } from 'node:url';
import { zipSync } from 'fflate';
import { build } from 'vite';
import { root } from './set-up.mjs';

const SOURCE = join(root, 'browser-extension');
const PROGRAMS = ['background', 'page', 'popup'];
const PLAIN_FILES = ['.css', '.html', '.json', '.png'];
/** The same for every build, so that the same files make the same package. */
const FILE_DETAILS = {
  mtime: new Date(2020, 0, 1),
  os: 3,
  attrs: (0o100644 << 16) >>> 0,
  level: 9,
};

let packed;
/** Its files by name, the archive of them, and the record that describes both. */
export const packedExtension = () => {
  packed ??= pack();
  return packed;
};

async function pack() {
  const files = new Map(readPlainFiles());
  for (const [name, text] of await Promise.all(PROGRAMS.map(buildProgram)))
    files.set(name, Buffer.from(text));
  const { version } = JSON.parse(files.get('manifest.json'));
  const sha256 = digests(files);
  files.set(
    'build-integrity.json',
    Buffer.from(`${JSON.stringify({ sha256, version }, null, 2)}\n`),
  );

  const sorted = new Map([...files].sort(([one], [other]) => (one < other ? -1 : 1)));
  const entries = [...sorted].map(([name, content]) => [name, [content, FILE_DETAILS]]);
  const archive = Buffer.from(zipSync(Object.fromEntries(entries)));
  const release = {
    channel: 'unpacked-preview',
    version,
    path: `/updates/browser-bridge/brightfen-browser-bridge-${version}-unpacked.zip`,
    sha256: digest(archive),
    bytes: archive.length,
    files: digests(sorted),
  };
  return { files: sorted, archive, release };
}

/** Makes the record part of the program that is being built. */
export function extensionRelease() {
  const id = 'virtual:extension-release';
  return {
    name: 'extension-release',
    resolveId: (source) => (source === id ? `\0${id}` : undefined),
    async load(resolved) {
      if (resolved !== `\0${id}`) return;
      const { release } = await packedExtension();
      return { code: `export const release = ${JSON.stringify(release)};`, map: null };
    },
  };
}

/** Writes the package as the service hands it out, and beside it the folder that a browser loads. */
export async function writeExtension(folder) {
  const { files, archive, release } = await packedExtension();
  rmSync(folder, { recursive: true, force: true });
  writeFiles(join(folder, 'unpacked'), files);
  writeFileSync(join(folder, release.path.split('/').at(-1)), archive);
}

/**
 * Writes the extension for a service on this computer. It keeps its identity, so that the app knows it, but
 * may also read what this computer serves.
 */
export async function writeExtensionFor(origin, folder) {
  const { files } = await packedExtension();
  const manifest = JSON.parse(files.get('manifest.json'));
  const pages = ['http://localhost/*', 'http://*.localhost/*'];
  manifest.homepage_url = new URL(new URL(manifest.homepage_url).pathname, origin).href;
  manifest.host_permissions.push(...pages);
  manifest.externally_connectable.matches.push(...pages);
  writeFiles(folder, new Map(files).set('manifest.json', JSON.stringify(manifest, null, 2)));
}

function writeFiles(folder, files) {
  for (const [name, content] of files) {
    const file = join(folder, name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
}

function readPlainFiles() {
  return readdirSync(SOURCE, { recursive: true })
    .filter((name) => PLAIN_FILES.includes(extname(name)))
    .map((name) => [name.split(sep).join('/'), readFileSync(join(SOURCE, name))]);
}

/** One plain script each: a page takes nothing else. */
async function buildProgram(name) {
  const { output } = (
    await build({
      root: SOURCE,
      configFile: false,
      publicDir: false,
      logLevel: 'warn',
      build: {
        write: false,
        target: 'chrome120',
        minify: false,
        lib: {
          entry: join(SOURCE, `${name}.ts`),
          formats: ['iife'],
          name,
          fileName: () => `${name}.js`,
        },
      },
    })
  )[0];
  return [output[0].fileName, output[0].code];
}

const digest = (content) => createHash('sha256').update(content).digest('hex');
const digests = (files) =>
  Object.fromEntries([...files].map(([name, content]) => [name, digest(content)]));

if (process.argv[1] === fileURLToPath(import.meta.url))
  await writeExtensionFor(process.argv[2], process.argv[3]);
