import { join } from 'node:path';
import { standingAt } from '../../base/files/index.ts';

/** The folder of the services' programs for this processor, as the Local app names it. */
export const architecture = () => (process.arch === 'arm64' ? 'darwin-arm64' : 'darwin');

/** The folder in which the Local app brings its programs. */
export const localResources = (localApp: string) =>
  join(localApp, 'Contents/Resources/extraResources');

/** The programs that the Local app brings, by which copies are checked and shown; each only where it is installed. */
export function localPrograms(localApp: string) {
  const resources = localResources(localApp);
  const program = (service: string, name: string) =>
    join(resources, 'lightning-services', service, 'bin', architecture(), 'bin', name);
  const wpCli = join(resources, 'bin/wp-cli/wp-cli.phar');
  const php = program('php-8.2.29+0', 'php');
  const database = {
    server: program('mysql-8.4.0+2', 'mysqld'),
    client: program('mysql-8.4.0+2', 'mysql'),
  };
  return {
    wpCli,
    php: async () => ((await areFiles(php, wpCli)) ? php : null),
    database: async () => ((await areFiles(database.server, database.client)) ? database : null),
  };
}

async function areFiles(...paths: string[]) {
  const found = await Promise.all(paths.map((path) => standingAt(path)));
  return found.every((entry) => entry?.isFile());
}
