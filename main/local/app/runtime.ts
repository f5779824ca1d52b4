/*
 * Turns a selected website into the paths, arguments and environment with which its PHP, database
 * client and WP-CLI can be run. `localRuntime` asks the provider for the website's details anew,
 * compares them with the selection, and derives the expected folders from the home folder and the
 * id. `serviceOf` then picks one service for each role, `findProgram` looks for its build, and
 * `checkFile` refuses links and wrong kinds of file. It only reads, and the first thing that does
 * not fit ends it with an error.
 */
import { lstat, readdir, realpath } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';
import { z } from 'zod';
import { hasCode } from '../../base/errors/index.ts';
import { LOCAL_QUERIES, type LocalProvider, localDataFolder } from './interface.ts';
import { architecture } from './programs.ts';

/**
 * `localRuntime` compares every field named here with the selection, so a field added here must
 * also stay the same between the two answers.
 */
export const localSite = z.object({
  id: z.string().min(1),
  name: z.string(),
  domain: z.string(),
  path: z.string(),
  url: z.string(),
  status: z.string(),
});
export type LocalSite = z.infer<typeof localSite>;

/**
 * A role may be null, but one outside this list fails the whole answer.
 */
const service = z.object({
  name: z.string().max(100),
  version: z.string().max(100),
  role: z.enum(['php', 'db', 'http']).nullable(),
});
type Service = z.infer<typeof service>;

const siteDetails = z.object({
  data: z.object({
    site: localSite.extend({
      services: z.array(service).max(10),
      paths: z.object({ webRoot: z.string(), conf: z.string() }),
    }),
  }),
});

/** The programs and settings of one running website in the Local app. */
export interface LocalRuntimeEnvironment {
  /** The folder that Local serves. */
  wordpress: string;
  php: string;
  /**
   * The client program, not the server; a MariaDB service is searched for the same program name.
   */
  mysql: string;
  /** The defaults file is the first, the socket the fourth. */
  mysqlArgs: string[];
  wpCli: string;
  environment: Record<string, string>;
}

const SERVICES = { php: ['php'], db: ['mysql', 'mariadb'] } as const;

/** The whole path of a website's folder, which the Local app may shorten by the person's home folder. */
export const localSitePath = (home: string, path: string): string =>
  resolve(path.replace(/^~\//, () => `${home}/`));

/** The copy of a website that is prepared beside the folder that Local serves. */
export const preparedFolder = (sitePath: string): string => join(sitePath, 'app/trellane-prepared');

/** Finds them, and fails unless the website is still the selected one and each of them stands in its own place. */
export async function localRuntime(
  home: string,
  resources: string,
  selected: LocalSite,
  provider: LocalProvider,
): Promise<LocalRuntimeEnvironment> {
  const answer = await provider({ query: LOCAL_QUERIES.site, variables: { id: selected.id } });
  const { site } = siteDetails.parse(answer).data;
  const isSelected = Object.keys(localSite.shape).every(
    (key) => site[key as keyof LocalSite] === selected[key as keyof LocalSite],
  );
  // The id becomes a folder name below, so it may hold no slash or dot that would lead out of
  // `run`.
  if (!isSelected || site.status !== 'running' || !/^[a-zA-Z0-9_-]{1,200}$/.test(site.id))
    throw new Error('Provider selection changed');

  const data = localDataFolder(home);
  const wordpress = join(localSitePath(home, site.path), 'app/public');
  const run = join(data, 'run', site.id);
  const conf = join(run, 'conf');
  const { paths, services } = site;
  // Local's own paths must equal the derived ones, and the real paths must too, which rules out a
  // link anywhere on the way.
  const areOwn = paths.webRoot === wordpress && paths.conf === conf;
  if (!areOwn || (await realpath(wordpress)) !== wordpress || (await realpath(conf)) !== conf)
    throw new Error('Provider configuration changed');

  // The order decides: a fitting build in the person's data folder is taken before any that the
  // app brings.
  const packages = [data, resources].map((folder) => join(folder, 'lightning-services'));
  const database = serviceOf(services, 'db');
  const php = await findProgram(packages, serviceOf(services, 'php'), 'php');
  const mysql = await findProgram(packages, database, 'mysql');
  const defaults = join(conf, database.name, 'my.cnf');
  const socket = join(run, database.name, 'mysqld.sock');
  const cli = join(resources, 'bin/wp-cli');
  const [wpCli, config] = [join(cli, 'wp-cli.phar'), join(cli, 'config.yaml')];
  for (const file of [join(conf, 'php/php.ini'), defaults, wpCli, config]) await checkFile(file);
  if (!(await lstat(socket)).isSocket() || (await realpath(socket)) !== socket)
    throw new Error('Selected database socket is unavailable');
  return {
    wordpress,
    php,
    mysql,
    mysqlArgs: [
      `--defaults-file=${defaults}`,
      '--protocol=SOCKET',
      '--host=localhost',
      `--socket=${socket}`,
      '--local-infile=0',
    ],
    wpCli,
    environment: {
      PHPRC: join(conf, 'php'),
      MYSQL_HOME: join(conf, database.name),
      // The person's own sign-ins to databases are not for this.
      MYSQL_TEST_LOGIN_FILE: '/dev/null',
      WP_CLI_CONFIG_PATH: config,
      WP_CLI_DISABLE_AUTO_CHECK_UPDATE: '1',
      PATH: [dirname(php), dirname(mysql), join(cli, 'posix'), '/usr/bin', '/bin'].join(':'),
    },
  };
}

/**
 * Needs exactly one service of the role; none, two or an unlisted name fail. The version becomes
 * part of a folder name, so `8.0.35` and `8.2.29+0` pass and `8.0` does not.
 */
function serviceOf(services: readonly Service[], role: keyof typeof SERVICES): Service {
  const [found, ...others] = services.filter((one) => one.role === role);
  const names: readonly string[] = SERVICES[role];
  if (!found || others.length || !names.includes(found.name))
    throw new Error('Unsupported service');
  if (!/^\d+\.\d+\.\d+(?:\+\d+)?$/.test(found.version))
    throw new Error('Unsupported service version');
  return found;
}

/** In the person's own packages first, and of several builds of one version the newest. */
async function findProgram(
  folders: readonly string[],
  { name, version }: Service,
  program: string,
) {
  // For version `8.0.35` the entry `mysql-8.0.35+10` fits, as only digits follow the plus. A
  // version that already names its build, such as `8.2.29+0`, fits only the entry of exactly that
  // name.
  const prefix = `${name}-${version}`;
  const isBuild = (entry: string) =>
    entry === prefix ||
    (!version.includes('+') &&
      entry.startsWith(`${prefix}+`) &&
      /^\d+$/.test(entry.slice(prefix.length + 1)));
  for (const folder of folders) {
    const entries = await readdir(folder).catch((error) => {
      // A person without packages of their own may lack this folder, so the search goes on in the
      // next one.
      if (hasCode(error, 'ENOENT')) return [];
      throw error;
    });
    const builds = entries
      .filter(isBuild)
      .sort((one, other) => other.localeCompare(one, 'en', { numeric: true }));
    for (const build of builds) {
      const file = join(folder, build, 'bin', architecture(), 'bin', program);
      try {
        await checkFile(file, true);
        return file;
      } catch (error) {
        // Only a missing program leads on to the next build. One that is linked or not executable
        // ends the search, so no other build quietly takes its place.
        if (!hasCode(error, 'ENOENT')) throw error;
      }
    }
  }
  throw new Error('Selected runtime is not installed');
}

/**
 * `lstat` sees a link at the end of the path, and the real path shows one further up. One execute
 * bit of owner, group or others is enough: 0o755 passes and 0o644 does not.
 */
async function checkFile(file: string, executable = false) {
  const found = await lstat(file);
  const isPlain = found.isFile() && (await realpath(file)) === file;
  if (!isPlain || (executable && !(found.mode & 0o111)))
    throw new Error('Provider runtime changed');
}
