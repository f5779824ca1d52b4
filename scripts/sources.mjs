import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { installForTests, postgresPrograms, root } from './set-up.mjs';

/**
 * Runs what needs the program's own sources, which Node alone cannot load, and a PostgreSQL server: the embedded
 * database takes longer. Answers what the work answers.
 */
export async function withSources(work) {
  await installForTests();
  if (!postgresPrograms()) {
    console.error('This needs a PostgreSQL server. Install one first.');
    process.exit(1);
  }
  return withSourcesAlone(async (load) => {
    const { default: startDatabase } = await load('scripts/test-database.mjs');
    const endDatabase = await startDatabase({
      provide(_, address) {
        process.env.DATABASE_URL = address;
      },
    });
    try {
      return await work(load);
    } finally {
      await endDatabase();
    }
  });
}

/** The same where everything is installed, and nobody needs a database or somebody else has started it. */
export async function withSourcesAlone(work) {
  // These need the packages.
  const { createServer } = await import('vite');
  const { plugins } = await import('./plugins.mjs');
  const server = await createServer({
    root,
    configFile: false,
    plugins,
    logLevel: 'error',
    server: { middlewareMode: true, ws: false, watch: null },
    optimizeDeps: { noDiscovery: true },
    appType: 'custom',
  });
  try {
    return await work((file) => server.ssrLoadModule(pathToFileURL(join(root, file)).pathname));
  } finally {
    await server.close();
  }
}
