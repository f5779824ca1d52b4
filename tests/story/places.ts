import { cpSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import {
  EXAMPLE_HOSTINGS,
  exampleSitePath,
  SERVED_WEBSITES,
} from '../../shared/example-websites.ts';
import { leadNames, startExampleServers } from '../../stand-ins/website-server/index.ts';

/** In this file of a website's folder each work leaves a line. */
export const MARKS = 'story.txt';

/** Its files are also in the repository of a website. */
export const THEME = 'wp-content/themes/harbor';

/** Nobody listens there. */
const NOWHERE = '127.0.0.1:9';

export type Places = Awaited<ReturnType<typeof startPlaces>>;

/** The folders of the example websites, on real servers. All stories of a run use the same ones. */
export async function startPlaces() {
  const example = await startExampleServers({
    folder: mkdtempSync(join(tmpdir(), 'server-')),
    wp: resolve('dist/stand-ins/wp.js'),
    sources: resolve('stand-ins/website-server'),
  });
  let isAway = false;
  const nowhere = Object.fromEntries(Object.keys(example.names).map((name) => [name, NOWHERE]));
  leadNames(() => (isAway ? nowhere : example.names));
  const files = SERVED_WEBSITES.map(({ host, hosting }) => {
    const hostname = EXAMPLE_HOSTINGS.find(({ name }) => name === hosting)?.hostname ?? '';
    const home = example.servers[hostname]?.home ?? '';
    return { url: `https://${host}`, file: join(exampleSitePath(home, host), MARKS) };
  });
  return {
    servers: JSON.stringify(example.servers),

    /** What works have left on the website, in their order. */
    marksOn(url: string): string[] {
      const file = files.find((one) => one.url === url)?.file;
      return file && existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : [];
    },

    /** Lets nobody reach the websites' servers anew, or everybody again. */
    setAway(away: boolean) {
      isAway = away;
    },

    clear() {
      isAway = false;
      for (const { file } of files) {
        rmSync(file, { force: true });
        cpSync('shared/example-theme', join(dirname(file), THEME), { recursive: true });
      }
    },

    close: () => example.close(),
  };
}
