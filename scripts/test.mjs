// `npm test`: types, lint, borders between the folders, what nobody uses, unit tests, and journeys through the whole
// program.
// The last line says how many checks and tests passed and failed.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  chromium,
  installKeyring,
  installPackages,
  installPostgres,
  installSigner,
  installSshServer,
  installWordPress,
  root,
} from './set-up.mjs';

installPackages();
installSshServer();
installKeyring();
installSigner();
if (!installPostgres())
  console.log('No PostgreSQL server here: the cloud is tested on its embedded database only.');
if (!installWordPress())
  console.log('No WordPress here: the example websites are tested as small ones only.');
const browser = chromium();
if (!browser) {
  console.error('The tests drive a real Chromium. Install Chromium or Google Chrome first.');
  process.exit(1);
}

const program = (name) => join(root, 'node_modules/.bin', name);
const run = (command, args) =>
  spawnSync(command, args, {
    cwd: root,
    stdio: 'inherit',
    env: { ...process.env, TRELLANE_CHROMIUM: browser },
    shell: process.platform === 'win32',
  }).status === 0;

const count = { passed: 0, failed: 0 };
const note = (passed) => count[passed ? 'passed' : 'failed']++;

note(run(program('tsc'), []));
note(run(program('biome'), ['check', '--error-on-warnings']));
note(run(process.execPath, ['scripts/borders.mjs']));
note(run(program('knip'), ['--no-progress']));
note(run(process.execPath, ['scripts/build.mjs']));

const folder = mkdtempSync(join(tmpdir(), 'trellane-test-'));
const report = join(folder, 'report.json');
const finished = run(program('vitest'), [
  'run',
  '--reporter=default',
  '--reporter=json',
  `--outputFile.json=${report}`,
]);
try {
  const { numPassedTests, numFailedTests } = JSON.parse(readFileSync(report, 'utf8'));
  count.passed += numPassedTests;
  count.failed += numFailedTests;
  // A file that could not be loaded fails the run without a failed test of its own.
  if (!finished && !numFailedTests) count.failed++;
} catch {
  count.failed++;
}
rmSync(folder, { recursive: true, force: true });

console.log(`${count.passed} passed, ${count.failed} failed`);
process.exitCode = count.failed ? 1 : 0;
