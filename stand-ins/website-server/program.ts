import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { REAL_WEBSITE } from '../../shared/example-websites.ts';
import { browserSwitches } from '../browser-switches.ts';
import { startHostingProviders } from '../hosting-providers/index.ts';
import { startGitHub, startOutsideServices } from '../services/index.ts';
import { installedWordPress, startExampleServers } from './index.ts';

// `npm start` runs the example servers with this program: FOLDER PROJECT CLOUD. It says how they are reached as soon as
// they answer, in files and a line, and ends with whoever started it.

/** The same at every start, so that the browser of `npm run browser` goes on finding them. */
const SERVICES_PORT = 4311;
const PROVIDERS_PORT = 4312;
const GITHUB_PORT = 4313;

const [folder = '', project = '', cloud = ''] = process.argv.slice(2);

mkdirSync(folder, { recursive: true });
const example = await startExampleServers({
  folder,
  wp: join(project, 'dist/stand-ins/wp.js'),
  sources: join(project, 'stand-ins/website-server'),
});
const services = await startOutsideServices({
  folder: join(folder, 'services'),
  returnsTo: `${cloud}/connector-sign-in`,
  port: SERVICES_PORT,
});
const gitHub = await startGitHub({
  folder: join(folder, 'github'),
  returnsTo: `${cloud}/github/connected`,
  port: GITHUB_PORT,
});
const providers = await startHostingProviders({
  folder: join(folder, 'hosting-providers'),
  programs: example.programs,
  port: PROVIDERS_PORT,
});
tell('servers.json', JSON.stringify(example.servers));
tell(
  'names.json',
  JSON.stringify({
    ...example.names,
    ...services.names,
    ...providers.names,
    ...providers.servers.names,
  }),
);
tell('browser-switches.json', JSON.stringify(browserSwitches(services, providers)));
const authorities = [example, services, providers].map(({ authority }) => readFileSync(authority));
const told = {
  /** Where the example websites and their servers really are. */
  addresses: [...new Set(Object.values(example.names))],
  authority: tell('authorities.pem', Buffer.concat(authorities)),
  clients: {
    ...Object.fromEntries(
      Object.entries(services.clients).flatMap(([service, { id, secret }]) => {
        const name = `TRELLANE_${service.toUpperCase()}_CLIENT`;
        return [
          [`${name}_ID`, id],
          [`${name}_SECRET`, secret],
        ];
      }),
    ),
    TRELLANE_GITHUB_ADDRESS: gitHub.settings.address,
    TRELLANE_GITHUB_APP_ID: gitHub.settings.id,
    TRELLANE_GITHUB_PRIVATE_KEY: gitHub.settings.privateKey,
    TRELLANE_GITHUB_CLIENT_ID: gitHub.settings.clientId,
    TRELLANE_GITHUB_CLIENT_SECRET: gitHub.settings.clientSecret,
    TRELLANE_EXAMPLE_GITHUB: tell('github-account.json', JSON.stringify(gitHub.exampleAccount())),
  },
};
process.stdout.write(`${JSON.stringify(told)}\n`);

const end = () =>
  void Promise.all([example.close(), services.close(), gitHub.close(), providers.close()]).finally(
    () => process.exit(),
  );
process.once('SIGTERM', end);
process.once('SIGINT', () => {});
process.stdin.once('close', end).resume();

try {
  // Does nothing where all of it is there. The Local app is made of the same.
  const install = spawn(process.execPath, [join(project, 'scripts/install-wordpress.mjs')], {
    stdio: ['ignore', 'inherit', 'inherit'],
  });
  const [missing] = await once(install, 'exit');
  if (missing && process.platform === 'linux')
    console.log('There is no Local app: PHP, MariaDB, nginx and WordPress are needed for it.');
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

function tell(name: string, content: string | Buffer): string {
  const file = join(folder, name);
  writeFileSync(`${file}.new`, content, { mode: 0o600 });
  renameSync(`${file}.new`, file);
  return file;
}
