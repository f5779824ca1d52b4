import { availableParallelism } from 'node:os';
import { defineConfig, type Plugin } from 'vitest/config';
import { plugins } from './scripts/plugins.mjs';
import { chromium, postgresPrograms } from './scripts/set-up.mjs';

process.env.TRELLANE_CHROMIUM ??= chromium();

/** The cloud's tests once more, on a PostgreSQL server instead of the embedded database. */
const server = {
  extends: true as const,
  test: {
    name: 'server',
    include: ['cloud/**/*.test.ts'],
    globalSetup: './scripts/test-database.mjs',
    setupFiles: './scripts/use-test-database.mjs',
  },
};

/** They put something else in the place of a module, or meet modules that know what was before. */
const alone = [
  'renderer/**/*.test.{ts,tsx}',
  'main/app/window/own-page.test.ts',
  'main/context/runtime-content/start.test.ts',
  'shared/move.test.ts',
];

/** Where there is a PostgreSQL server, journeys take a fraction of the embedded database's time on it. */
const onServer = postgresPrograms() && {
  globalSetup: server.test.globalSetup,
  setupFiles: server.test.setupFiles,
};

/** What isn't a file of its own is put together anew in each run: the documents for agents, and lists of files. */
const alwaysNew: Plugin = {
  name: 'always-new',
  configureVitest: ({ experimental_defineCacheKeyGenerator }) =>
    experimental_defineCacheKeyGenerator(({ id, sourceCode }) =>
      id.startsWith('\0') || sourceCode.includes('import.meta.glob') ? false : undefined,
    ),
};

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
    // Journeys also wait: no processor is kept free for what starts them.
    maxWorkers: availableParallelism(),
    // One process tries many files: in its own, each would take seconds to load the program once more.
    isolate: false,
    // Read as text; styles of pages are left out.
    css: { include: /example-theme/ },
    // These end only what has failed: a busy computer takes its time.
    testTimeout: 30_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 10_000 } },
    projects: [
      {
        extends: true,
        test: {
          name: 'unit',
          include: ['**/*.test.{ts,tsx}'],
          exclude: ['tests/**', 'node_modules/**', 'dist/**', ...alone],
        },
      },
      {
        extends: true,
        test: { name: 'alone', include: alone, isolate: true, provide: { isAlone: true } },
      },
      ...(postgresPrograms() ? [server] : []),
      {
        extends: true,
        test: {
          name: 'journeys',
          include: ['tests/**/*.test.ts'],
          ...onServer,
          testTimeout: 120_000,
        },
      },
    ],
  },
});
