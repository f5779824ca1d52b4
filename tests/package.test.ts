import { readdirSync, readFileSync } from 'node:fs';
import { builtinModules, createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { SCHEME } from '../shared/product.ts';

const SETTINGS = readFileSync(new URL('../electron-builder.yml', import.meta.url), 'utf8');
const BUILD = new URL('../dist/main/', import.meta.url).pathname;
/** As the bundler writes them: an import, a wait for one, and what a package asks for itself. */
const ASKED =
  /(?:^import .*from |\bimport\(|__require\(\)\)\(|createRequire\(import\.meta\.url\)\.resolve\()"([^".][^"]*)"/gm;

/** Quicker ciphers, on computers where they can be built. */
const OPTIONAL = 'cpu-features';

const packageOf = (asked: string) => /^(?:@[^/]+\/)?[^/]+/.exec(asked)?.[0] ?? asked;

/** The folder in which a package lies for whoever asks for it. */
function folderOf(name: string, asker: string): string | undefined {
  const places = createRequire(join(asker, 'index.js')).resolve.paths(name) ?? [];
  return places
    .map((place) => join(place, name))
    .find((folder) => {
      try {
        return readdirSync(folder).includes('package.json');
      } catch {
        return false;
      }
    });
}

test('the installer of Windows enters the app under the name that it gives itself', () => {
  expect(SETTINGS).toContain(`\nappId: ${SCHEME}\n`);
});

test('the packed app has every package that it asks for', () => {
  const needed = new Set<string>();
  function need(name: string, asker: string) {
    const folder = folderOf(name, asker);
    if (!folder || name === OPTIONAL || needed.has(name)) return;
    needed.add(name);
    const { dependencies = {} } = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'));
    for (const next of Object.keys(dependencies)) need(next, folder);
  }
  for (const file of readdirSync(BUILD, { recursive: true, encoding: 'utf8' }))
    if (file.endsWith('.js'))
      for (const [, asked = ''] of readFileSync(join(BUILD, file), 'utf8').matchAll(ASKED)) {
        const name = packageOf(asked);
        if (name !== 'electron' && !asked.startsWith('node:') && !builtinModules.includes(name))
          need(name, dirname(BUILD));
      }
  const packed = /!node_modules\/!\((.*)\)/.exec(SETTINGS)?.[1]?.split('|');
  const folders = [...needed].map((name) => name.replace(/\/.*/, ''));
  expect(packed?.toSorted()).toEqual([...new Set(folders)].sort());
});
