/*
 * Runs one local server for the accounts of all providers that register here, and keeps their
 * homes under one folder. `add` records an account and points its public name at the local port;
 * the server asks for accounts by username as it needs them, so those added after the start count
 * too. Passwords and home folders outlast a restart, but the accounts themselves do not and must
 * be added again.
 */
import { appendFileSync, existsSync, mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import {
  type Names,
  placeWebsite,
  type ServerAccount,
  startAccountServer,
} from '../website-server/index.ts';
import { kept } from './kept.ts';

export interface HostedWebsite {
  host: string;
  name: string;
  wordpress: string;
}

interface NewAccount {
  username: string;
  /** Where its server answers. */
  hostname: string;
  port: number;
  takesKeys?: boolean;
  websites: readonly HostedWebsite[];
  /** Of a website, in the account's home. */
  folderOf: (host: string) => string;
}

export type Servers = Awaited<ReturnType<typeof startServers>>;

/** The servers on which the providers' customers have their websites, and what the providers can do there. */
export async function startServers({ folder, programs }: { folder: string; programs: string }) {
  const accounts = new Map<string, ServerAccount>();
  const passwords = kept<Record<string, string>>(join(folder, 'passwords.json'), {});
  const server = await startAccountServer({
    folder: join(folder, 'server'),
    // Looks both up at the time of the call, so a later setPassword takes effect without a
    // restart. An unknown username gives undefined, and `password` is left out where none is set.
    account(username) {
      const account = accounts.get(username);
      const password = passwords.state[username];
      return account && { ...account, ...(password && { password }) };
    },
  });
  const names: Names = {};
  const homeOf = (username: string) => join(folder, 'home', username);
  const keysOf = (username: string) => join(homeOf(username), '.ssh/authorized_keys');

  return {
    names,
    close: server.close,

    /** An account with its websites. Answers where each of them lies. */
    add({ username, hostname, port, takesKeys = true, websites, folderOf }: NewAccount) {
      const home = homeOf(username);
      accounts.set(username, { username, home, takesKeys, programs });
      names[`${hostname}:${port}`] = `127.0.0.1:${server.port}`;
      const folders = new Map(
        websites.map((website) => [website.host, join(home, folderOf(website.host))]),
      );
      mkdirSync(home, { recursive: true });
      for (const website of websites) {
        const place = folders.get(website.host) ?? '';
        // A folder that is already there is left alone, so changes made to a website survive a
        // restart.
        if (!existsSync(place)) placeWebsite(website, place);
      }
      return (host: string) => folders.get(host) ?? '';
    },

    /** For a website that has yet to be installed. */
    addFolder(username: string, folder: string): string {
      const place = join(homeOf(username), folder);
      mkdirSync(place, { recursive: true });
      return place;
    },
    setPassword(username: string, password: string) {
      passwords.state[username] = password;
      passwords.save();
    },
    keys(username: string): string[] {
      const file = keysOf(username);
      // Each key ends with a newline, so the split leaves an empty text at the end, which the
      // filter drops.
      return existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : [];
    },
    addKey(username: string, key: string) {
      mkdirSync(join(keysOf(username), '..'), { recursive: true, mode: 0o700 });
      // Trimmed and ended with one newline, so that the next key starts on its own line.
      // Duplicates are not looked for here.
      appendFileSync(keysOf(username), `${key.trim()}\n`);
    },
  };
}
