import { resolve } from 'node:path';
import { installedWordPress } from '../../stand-ins/website-server/index.ts';
import { hasSshServer, ssh, startServedWebsites } from './website-server.ts';

const files = installedWordPress(resolve());

export const hasRealWebsite = hasSshServer && files !== undefined;
if (!hasRealWebsite)
  console.warn('WordPress could not be installed: work on a real website was NOT tested.');

/** How a command on a server ended. */
export interface Ran {
  code: number | null;
  output: string;
  errors: string;
}

export type RealWebsite = Awaited<ReturnType<typeof startRealWebsite>>;

/** The example websites, one of them a real WordPress, and the way to its server that an agent has. */
export async function startRealWebsite(options?: Parameters<typeof startServedWebsites>[0]) {
  const websites = await startServedWebsites(options);
  const relay = await websites.openRelay();
  if (!files || !(await websites.server.startRealWebsite(files)))
    throw new Error('The real website did not start.');
  return {
    ...websites,
    relay,
    /** Runs a command in the website’s folder. */
    async run(command: string, input?: string): Promise<Ran> {
      const { output, errors, code } = await ssh(
        relay.config,
        [command],
        input === undefined ? {} : { input },
      );
      return { code, output: output.toString().trim(), errors: errors.trim() };
    },
    async close() {
      relay.close();
      await websites.close();
    },
  };
}

/** What a command has said, once it went well. */
export async function done(running: Promise<Ran>): Promise<string> {
  const { code, output, errors } = await running;
  if (code !== 0 || errors) throw new Error(`The command ended with ${code}. ${errors}`);
  return output;
}
