import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { REAL_WEBSITE } from '../../shared/example-websites.ts';
import { installedWordPress, startExampleServers } from './index.ts';

// `npm start` runs the example servers with this program: FOLDER PROJECT. It says how they are reached as soon as they
// answer, in a file and a line, and ends with whoever started it.

const [folder = '', project = ''] = process.argv.slice(2);

mkdirSync(folder, { recursive: true });
const example = await startExampleServers({
  folder,
  wp: join(project, 'dist/stand-ins/wp.js'),
  sources: join(project, 'stand-ins/website-server'),
});
const { servers, names, authority } = example;
for (const [name, value] of Object.entries({ servers, names })) {
  const file = join(folder, `${name}.json`);
  writeFileSync(`${file}.new`, JSON.stringify(value), { mode: 0o600 });
  renameSync(`${file}.new`, file);
}
process.stdout.write(`${JSON.stringify({ authority })}\n`);

const end = () => void example.close().finally(() => process.exit());
process.once('SIGTERM', end);
process.once('SIGINT', () => {});
process.stdin.once('close', end).resume();

try {
  if (!installedWordPress(project)) {
    const install = spawn(process.execPath, [join(project, 'scripts/install-wordpress.mjs')], {
      stdio: ['ignore', 'inherit', 'inherit'],
    });
    await once(install, 'exit');
  }
  const files = installedWordPress(project);
  const isReal = files && (await example.startRealWebsite(files));
  console.log(
    isReal
      ? `Harbor Bakery, a real WordPress: ${example.addressOf(REAL_WEBSITE)}`
      : 'Harbor Bakery stays a small website: PHP, MariaDB and WordPress could not be installed here, or its files were changed or moved before.',
  );
} catch (error) {
  console.log(
    `Harbor Bakery has no WordPress at the moment: ${error instanceof Error ? error.message : error}`,
  );
}
