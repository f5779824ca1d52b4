// `npm run package`: builds the program and packs it for this system. Everything after `--` is handed to the packer.
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './set-up.mjs';

const run = (program, ...given) => execFileSync(program, given, { cwd: root, stdio: 'inherit' });

if (process.platform === 'darwin') {
  // One package serves all Macs, and npm brings the terminal library for this one alone.
  const { packages } = JSON.parse(readFileSync(join(root, 'package-lock.json'), 'utf8'));
  const libraries = ['x64', 'arm64'].map((processor) => `@lydell/node-pty-darwin-${processor}`);
  const wanted = libraries.map((name) => `${name}@${packages[`node_modules/${name}`].version}`);
  run('npm', 'install', '--no-save', '--force', ...wanted);
}
run(process.execPath, 'scripts/build.mjs');
run(process.execPath, 'node_modules/electron-builder/cli.js', ...process.argv.slice(2));
