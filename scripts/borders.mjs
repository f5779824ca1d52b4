// Holds the borders between the folders: which room may import which, and that a folder is entered
// by its door, its index file. The linter cannot resolve relative paths, so this is a check of its own.
import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { dirname, join, posix } from 'node:path';

const MAY_IMPORT = {
  shared: ['locales'],
  locales: [],
  content: [],
  bridge: ['shared'],
  main: ['shared', 'locales', 'content'],
  renderer: ['shared', 'locales', 'content', 'package.json'],
  cloud: ['shared', 'content', 'locales'],
  'stand-ins': ['shared'],
  'browser-extension': ['shared'],
  resources: [],
};
const IMPORT = /(?:from|import)\s*\(?\s*['"](\.[^'"]+)['"]/g;

const files = execFileSync('git', ['ls-files', '-co', '--exclude-standard'], { encoding: 'utf8' })
  .split('\n')
  .filter((file) => /\.(ts|tsx|mjs)$/.test(file) && existsSync(file));

/** The outermost folder that has a door and does not hold the importing file, or nothing. */
function closedFolder(from, target) {
  const steps = target.split('/').slice(0, -1);
  for (let depth = 1; depth <= steps.length; depth++) {
    const folder = steps.slice(0, depth).join('/');
    if (from.startsWith(`${folder}/`)) continue;
    if (['index.ts', 'index.tsx'].some((door) => existsSync(join(folder, door)))) return folder;
  }
}

const faults = files.flatMap((from) => {
  const room = from.split('/')[0];
  return [...readFileSync(from, 'utf8').matchAll(IMPORT)].flatMap(([, specifier]) => {
    const target = posix.normalize(posix.join(dirname(from), specifier)).replace(/\?.*$/, '');
    const other = target.split('/')[0];
    if (room !== other && MAY_IMPORT[room] && !MAY_IMPORT[room].includes(other))
      return [`${from}: ${room}/ may not import ${other}/ (${specifier})`];
    const folder =
      ['tests', 'scripts'].includes(room) || !/\.tsx?$/.test(target)
        ? undefined
        : closedFolder(from, target);
    if (folder && !/^index\.tsx?$/.test(target.slice(folder.length + 1)))
      return [`${from}: enter ${folder}/ by its index file (${specifier})`];
    return [];
  });
});

for (const fault of faults) console.error(fault);
process.exit(faults.length ? 1 : 0);
