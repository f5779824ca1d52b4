import { readdir } from 'node:fs/promises';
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
  /** Any build restores an export; each version of the Local app brings another one. */
  async function database() {
    const services = await readdir(join(resources, 'lightning-services')).catch(() => []);
    const builds = services
      .filter((name) => name.startsWith('mysql-'))
      .sort((one, other) => other.localeCompare(one, 'en', { numeric: true }));
    for (const build of builds) {
      const found = { server: program(build, 'mysqld'), client: program(build, 'mysql') };
      if (await areFiles(found.server, found.client)) return found;
    }
    return null;
  }
  return {
    wpCli,
    php: async () => ((await areFiles(php, wpCli)) ? php : null),
    database,
  };
}

async function areFiles(...paths: string[]) {
  const found = await Promise.all(paths.map((path) => standingAt(path)));
  return found.every((entry) => entry?.isFile());
}
