// `npm test`: types, lint, borders between the folders, what nobody uses, unit tests, and journeys through the whole
// program. The last line says how many checks and tests passed and failed.
// `npm test FILE…` runs the tests of these files only, with all that they need; a part of a file's path is enough.
// `npm test -- FILE -t 'its name'` runs a single one.
import { execFile, spawn } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import {
  chromium,
  installForTests,
  postgresPrograms,
  root,
  shellCheck,
  wordpress,
} from './set-up.mjs';

await installForTests();
if (!postgresPrograms())
  console.log('No PostgreSQL server here: the cloud is tested on its embedded database only.');
if (!wordpress())
  console.log('No WordPress here: the example websites are tested as small ones only.');
if (!shellCheck()) console.log('No ShellCheck here: nobody reads what runs on servers.');
if (!chromium()) {
  console.error('The tests drive a real Chromium. Install Chromium or Google Chrome first.');
  process.exit(1);
}

// On Windows a shell starts them, for which no path may hold a space.
const program = (name) => join('node_modules/.bin', name);
const place = { cwd: root, shell: process.platform === 'win32' };
const run = (command, args) =>
  new Promise((ended) => {
    const started = spawn(command, args, { ...place, stdio: 'inherit' });
    started.once('error', () => ended(false)).once('exit', (code) => ended(code === 0));
  });
/** Goes on beside others, and says at its end what it has found. */
const runBeside = (command, args) =>
  new Promise((ended) => {
    execFile(command, args, { ...place, maxBuffer: Infinity }, (error, output, errors) => {
      process.stdout.write(output + errors);
      ended(!error);
    });
  });

const chosen = process.argv.slice(2);
if (chosen.length) {
  const options = chosen.findIndex((value) => value.startsWith('-'));
  const files = options < 0 ? chosen : chosen.slice(0, options);
  const isSource = (file) =>
    /^(bridge|browser-extension|cloud|content|locales|main|renderer|scripts|shared)\//.test(file);
  // Only journeys and the stand-ins meet the built program. An app that is open goes on finding its own files.
  const isReady =
    (files.length > 0 && files.every(isSource)) ||
    (await run('node', ['scripts/build.mjs', '--keep-old']));
  // The embedded database takes longer to start than most tests: the whole run tries the service on it, too.
  const needsServerOnly =
    files.length > 0 &&
    files.every((file) => /^cloud\/(?!database)/.test(file)) &&
    !chosen.some((value) => value.startsWith('--project'));
  const projects = needsServerOnly ? ['--project=program'] : [];
  process.exit(isReady && (await run(program('vitest'), ['run', ...projects, ...chosen])) ? 0 : 1);
}

const count = { passed: 0, failed: 0 };
const note = (passed) => count[passed ? 'passed' : 'failed']++;

note(await runBeside('node', ['scripts/build.mjs']));
// Journeys need the build only. The rest goes on beside them, and says at once what it has found.
const checks = [
  runBeside(program('tsc'), []),
  runBeside(program('biome'), ['check', '--error-on-warnings']),
  runBeside('node', ['scripts/borders.mjs']),
  runBeside(program('knip'), ['--no-progress']),
];

const folder = mkdtempSync(join(tmpdir(), 'trellane-test-'));
// Both runs of the tests copy their embedded databases from one.
process.env.TRELLANE_TEMPLATE_FOLDER = folder;

/** Runs the tests of these files or projects. Answers each file's own passed and failed ones. */
async function tested(choice, start = run) {
  const report = join(mkdtempSync(join(folder, 'run-')), 'report.json');
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${report}`];
  const finished = await start(program('vitest'), ['run', ...reporters, ...choice]);
  try {
    const results = JSON.parse(readFileSync(report, 'utf8')).testResults.map(
      ({ name, status, assertionResults }) => {
        const ended = (as) => assertionResults.filter((test) => test.status === as).length;
        // A file that could not be loaded, or prepared, has failed without a failed test of its own.
        const failed = ended('failed') || Number(status === 'failed');
        return { name, passed: ended('passed'), failed };
      },
    );
    const hasFailed = results.some(({ failed }) => failed);
    return finished || hasFailed ? results : [...results, { passed: 0, failed: 1 }];
  } catch {
    return [{ passed: 0, failed: 1 }];
  }
}

/** So many files at most are given a second run: where more fail, the program has failed. */
const MOST_AGAIN = 10;
const parts = [tested(['--project=!embedded'])];
if (postgresPrograms()) parts.push(tested(['--project=embedded'], runBeside));
let results = (await Promise.all(parts)).flat();
const failed = new Set(results.filter((file) => file.failed).map(({ name }) => name));
if (failed.size && failed.size <= MOST_AGAIN && !failed.has(undefined)) {
  console.log('What failed beside everything else runs once more by itself.');
  const again = await tested([...failed]);
  const isPassed = (name) => again.every((file) => file.name !== name || !file.failed);
  for (const name of [...failed].filter(isPassed))
    console.log(`Failed at first, and passed by itself: ${relative(root, name)}`);
  results = [...results.filter(({ name }) => !failed.has(name)), ...again];
}
for (const file of results) {
  count.passed += file.passed;
  count.failed += file.failed;
}
rmSync(folder, { recursive: true, force: true });
for (const passed of await Promise.all(checks)) note(passed);

console.log(`${count.passed} passed, ${count.failed} failed`);
process.exitCode = count.failed ? 1 : 0;
