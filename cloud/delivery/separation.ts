import { Refusal } from '../http/refusal.ts';
import type { Services } from '../http/route.ts';
import { ASK, NothingStarted, serverOf } from '../website-server/index.ts';

/** A WordPress, with the places of its files and its content as the server names them. */
interface Installation {
  /** Names the server itself, whatever its address. */
  server: string;
  folder: string;
  wordpress: string;
  database: string;
  databaseServer: string;
}

export const SHARES_DATABASE =
  'This staging website uses the database of the live website. Give it one of its own first.';

/** The callers of the service wait for twenty seconds. */
const LIMIT = 12_000;
/** An address that means the server itself, with or without a port or a socket. */
const LOCAL = /^(?:localhost|127\.0\.0\.1|\[?::1\]?)?(?::|$)/;

/** Refuses a staging website whose changes would reach the live one, because both share their folder or database. */
export async function demandSeparate(
  services: Services,
  productionId: string,
  stagingId: string,
): Promise<void> {
  const [production, staging] = await Promise.all([
    installationOf(services, productionId, 'the live website'),
    installationOf(services, stagingId, 'the staging website'),
  ]);
  const isSameServer = production.server === staging.server;
  if (isSameServer && production.folder === staging.folder)
    throw new Refusal(
      409,
      'This staging website lies in the folder of the live website. Choose one with a folder of its own.',
    );
  const sharesDatabaseServer =
    production.databaseServer === staging.databaseServer &&
    (isSameServer || production.databaseServer !== 'localhost');
  if (sharesDatabaseServer && production.database === staging.database)
    throw new Refusal(409, SHARES_DATABASE);
}

export async function installationOf(
  services: Services,
  siteId: string,
  name: string,
): Promise<Installation> {
  const place = await serverOf(services, siteId);
  if (!place) throw new Refusal(409, `There is no verified server connection to ${name}.`);
  const command = `${ASK}
pwd -P && ask core version && ask config get DB_NAME && { ask config get DB_HOST 2>/dev/null || echo localhost; }`;
  const result = await services.servers.run(place, { command, limit: LIMIT }).catch((error) => {
    if (error instanceof NothingStarted) throw new Refusal(409, error.message);
    throw error;
  });
  const [folder = '', ...answers] = result.stdout.trim().split(/\r?\n/);
  const [wordpress = '', database, host] = answers.slice(-3);
  if (result.exitCode !== 0 || !database || host === undefined)
    throw new Refusal(409, `The server could not say which database ${name} uses.`);
  return {
    server: place.signIn.fingerprint,
    folder,
    wordpress,
    database,
    databaseServer: LOCAL.test(host) ? 'localhost' : host,
  };
}
