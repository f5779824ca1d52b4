import { containedPhpProfile } from './profile.ts';

/** A copy that was prepared in the Local app's folder of a website, and what it runs with. */
export interface PreparedWebsite {
  /** The prepared WordPress folder. */
  target: string;
  /** The one place in which it may write. */
  work: string;
  runtime: { php: string; wpCli: string };
  databaseSocket: string;
}

interface Listener {
  /** One more file that it may read. */
  readOnly?: string;
  /** The one program that may be started in PHP's place. */
  executable?: string;
  port?: number;
  socket?: string;
}

/** The sandbox policy for it; without a listener it answers nobody. */
export const localWordPressSandbox = (website: PreparedWebsite, listener: Listener = {}): string =>
  containedPhpProfile({
    php: website.runtime.php,
    folders: [website.target],
    files: [website.runtime.wpCli, ...(listener.readOnly ? [listener.readOnly] : [])],
    work: website.work,
    databaseSocket: website.databaseSocket,
    port: listener.port,
    socket: listener.socket,
    executable: listener.executable,
  });
