import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { standingAt } from '../../base/files/index.ts';

/** The folder of the services' programs for this processor, as the Local app names it. */
export const architecture = () => (process.arch === 'arm64' ? 'darwin-arm64' : 'darwin');

/** The folder in which the Local app brings its programs. */
export const localResources = (localApp: string) =>
  join(localApp, 'Contents/Resources/extraResources');

/**
 * The programs that the Local app brings, by which copies are checked and shown; each only where it is installed. Every version
 * of the app brings other builds.
 */
export function localPrograms(localApp: string) {
  const resources = localResources(localApp);
  const wpCli = join(resources, 'bin/wp-cli/wp-cli.phar');
  /** These programs of the newest build that has them all. */
  async function newest(service: string, ...names: string[]) {
    const services = join(resources, 'lightning-services');
    const builds = (await readdir(services).catch(() => []))
      .filter((name) => name.startsWith(service))
      .sort((one, other) => other.localeCompare(one, 'en', { numeric: true }));
    for (const build of builds) {
      const programs = names.map((name) =>
        join(services, build, 'bin', architecture(), 'bin', name),
      );
      if (await areFiles(...programs)) return programs;
    }
    return [];
  }
  return {
    wpCli,
    /** Copied websites run with the version that most of them can, or else with the newest. */
    async php() {
      const [php] = [...(await newest('php-8.2.', 'php')), ...(await newest('php-', 'php'))];
      return php && (await areFiles(wpCli)) ? php : null;
    },
    async database() {
      const [server, client] = await newest('mysql-', 'mysqld', 'mysql');
      return server && client ? { server, client } : null;
    },
  };
}

async function areFiles(...paths: string[]) {
  const found = await Promise.all(paths.map((path) => standingAt(path)));
  return found.every((entry) => entry?.isFile());
}
