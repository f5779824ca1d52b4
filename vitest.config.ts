import { readdirSync, readFileSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { join, relative, resolve, sep } from 'node:path';
import { defineConfig, type Plugin } from 'vitest/config';
import { BaseSequencer, type TestSpecification } from 'vitest/node';
import { plugins } from './scripts/plugins.mjs';
import { chromium, postgresPrograms } from './scripts/set-up.mjs';

process.env.TRELLANE_CHROMIUM ??= chromium();

const JOURNEYS = resolve('tests') + sep;

/** They put something else in the place of a module, which other files in their process would meet. */
const alone = ['main', 'renderer', 'shared'].flatMap((folder) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((file) => `${folder}/${file.replaceAll('\\', '/')}`)
    .filter(
      (file) => /\.test\.tsx?$/.test(file) && /\bvi\.(m|doM)ock\(/.test(readFileSync(file, 'utf8')),
    ),
);

/** A PostgreSQL server takes a fraction of the embedded database's time, which `cloud/` is tried on once more. */
const hasServer = Boolean(postgresPrograms());
const onServer = {
  globalSetup: './scripts/test-database.mjs',
  setupFiles: './scripts/use-test-database.mjs',
};

/** Each of its processes compiles that database anew, so there are few. A whole run has them beside all others. */
const embedded = {
  extends: true as const,
  test: {
    name: 'embedded',
    include: ['cloud/**/*.test.ts'],
    maxWorkers: 2,
    sequence: { groupOrder: 1 },
  },
};

/** What isn't a file of its own is put together anew in each run: the documents for agents, and lists of files. */
const alwaysNew: Plugin = {
  name: 'always-new',
  configureVitest: ({ experimental_defineCacheKeyGenerator }) =>
    experimental_defineCacheKeyGenerator(({ id, sourceCode }) =>
      id.startsWith('\0') || sourceCode.includes('import.meta.glob') ? false : undefined,
    ),
};

/** The letters of a file and of all fixtures that it uses. */
function textOf(file: string, known = new Set<string>()): number {
  if (known.has(file)) return 0;
  known.add(file);
  const text = readFileSync(file, 'utf8');
  const used = [...text.matchAll(/ from '(\.[^']*)'/g)].map(([, path = '']) =>
    join(file, '..', path),
  );
  return used
    .filter((path) => path.startsWith(JOURNEYS))
    .reduce((sum, path) => sum + textOf(path, known), text.length);
}

/**
 * Journeys take longest, also the short files: begun last, they would end long after all others. The rest of their
 * project comes next, as a process tries files of one project only.
 */
class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]) {
    const turn = ({ moduleId, project }: TestSpecification) =>
      resolve(moduleId).startsWith(JOURNEYS) ? 0 : project.name === 'program' ? 1 : 2;
    return files
      .map((file) => ({ file, turn: turn(file), length: this.lengthOf(file) }))
      .sort((a, b) => a.turn - b.turn || b.length - a.length)
      .map(({ file }) => file);
  }

  /** In milliseconds: what it took here the last time, or else a guess by its text. */
  private lengthOf({ moduleId, project }: TestSpecification): number {
    const name = `${project.name}:${relative(this.ctx.config.root, moduleId)}`;
    return this.ctx.cache.getFileTestResults(name)?.duration ?? 5 * textOf(resolve(moduleId));
  }
}

export default defineConfig({
  plugins: [...plugins, alwaysNew],
  test: {
    experimental: { fsModuleCache: true },
    globalSetup: './scripts/test-folder.mjs',
    setupFiles: [
      './scripts/one-after-another.mjs',
      './scripts/quick-passwords.mjs',
      './scripts/patient-tests.mjs',
    ],
    // More would meet the program's own time limits: each journey has several processes.
    maxWorkers: availableParallelism(),
    // One process tries many files: in its own, each would take seconds to load the program once more.
    isolate: false,
    sequence: { sequencer: LongestFirst },
    // Read as text; styles of pages are left out.
    css: { include: /example-theme/ },
    // These end only what has failed: a busy computer takes its time.
    testTimeout: 300_000,
    hookTimeout: 300_000,
    expect: { poll: { timeout: 60_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'program',
          include: ['**/*.test.{ts,tsx}'],
          exclude: ['node_modules/**', 'dist/**', ...alone],
          ...(hasServer && onServer),
        },
      },
      ...(hasServer ? [embedded] : []),
      {
        extends: true,
        test: { name: 'alone', include: alone, isolate: true, provide: { isAlone: true } },
      },
    ],
  },
});
