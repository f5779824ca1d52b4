import { appendFileSync, cpSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { type AddressInfo, connect, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join, resolve } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import {
  EXAMPLE_HOSTINGS,
  exampleSitePath,
  SERVED_WEBSITES,
} from '../../shared/example-websites.ts';
import { LATE, type Manner } from '../../stand-ins/services/github/index.ts';
import { type Names, startExampleServers } from '../../stand-ins/website-server/index.ts';
import { names } from '../support/names.ts';

/** In this file of a website's folder each work leaves a line. */
export const MARKS = 'story.txt';

/** Its files are also in the repository of a website. */
export const THEME = 'wp-content/themes/harbor';

/** In seconds, as the service lets an agent have one run. */
export const LONGEST_COMMAND = 900;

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
  const detours: Awaited<ReturnType<typeof startDetour>>[] = [];
  const ways = { never: {} as Names, late: { ...example.names }, 'at once': example.names };
  for (const [name, way] of Object.entries(example.names)) {
    ways.never[name] = NOWHERE;
    if (!name.endsWith(':22')) continue;
    const detour = await startDetour(way);
    detours.push(detour);
    ways.late[name] = detour.way;
  }
  const setManner = (manner: Manner) => void Object.assign(names, ways[manner]);
  setManner('at once');
  const files = SERVED_WEBSITES.map(({ host, hosting }) => {
    const hostname = EXAMPLE_HOSTINGS.find(({ name }) => name === hosting)?.hostname ?? '';
    const home = example.servers[hostname]?.home ?? '';
    return { url: `https://${host}`, file: join(exampleSitePath(home, host), MARKS) };
  });
  const homes = Object.values(example.servers).map(({ home }) => home);
  const begun = new Set<string>();
  // A number goes to other processes once its own has ended.
  const isLasting = (id: number) => {
    try {
      const command = readFileSync(`/proc/${id}/cmdline`, 'utf8').split('\0');
      return command.join(' ').trim() === `sleep ${LONGEST_COMMAND}`;
    } catch {
      return false;
    }
  };
  const processOf = (name: string) =>
    homes
      .map((home) => join(home, `${name}.pid`))
      .flatMap((file) => (existsSync(file) ? Number(readFileSync(file, 'utf8')) : []))
      .find(isLasting);
  function endCommands() {
    for (const id of [...begun].map(processOf)) if (id) process.kill(id);
    begun.clear();
  }
  /** Its theme is as it was at first. */
  function restoreCode(url: string) {
    const marks = files.find((one) => one.url === url)?.file;
    if (!marks) return;
    const theme = join(dirname(marks), THEME);
    rmSync(join(theme, 'parts'), { recursive: true, force: true });
    cpSync('shared/example-theme', theme, { recursive: true });
  }
  return {
    servers: JSON.stringify(example.servers),

    /** A command that lasts longer than the story. */
    lasting(name: string) {
      begun.add(name);
      return `echo $$ >${name}.pid; exec sleep ${LONGEST_COMMAND}`;
    },
    lasts: (name: string) => processOf(name) !== undefined,

    /** What works have left on the website, in their order. */
    marksOn(url: string): string[] {
      const file = files.find((one) => one.url === url)?.file;
      return file && existsSync(file) ? readFileSync(file, 'utf8').split('\n').filter(Boolean) : [];
    },

    /** A file of the website's theme, as it stands there. */
    codeOn(url: string, path: string): string {
      const marks = files.find((one) => one.url === url)?.file;
      const file = marks && join(dirname(marks), THEME, path);
      return file && existsSync(file) ? readFileSync(file, 'utf8') : '';
    },

    /** How the websites' servers answer whoever connects to them anew. */
    setManner,

    /** Somebody changes it there, past everybody else. */
    changeByHand(url: string, path: string, line: string) {
      const marks = files.find((one) => one.url === url)?.file;
      if (marks) appendFileSync(join(dirname(marks), THEME, path), line);
    },

    restoreCode,

    clear() {
      setManner('at once');
      endCommands();
      for (const { url, file } of files) {
        rmSync(file, { force: true });
        restoreCode(url);
      }
    },

    async close() {
      endCommands();
      for (const detour of detours) detour.close();
      await example.close();
    },
  };
}

/** Leads to the same server, which answers later that way. */
async function startDetour(way: string) {
  const detour = createServer(async (socket) => {
    socket.on('error', () => socket.destroy());
    await pause(LATE);
    const onward = connect(Number(way.split(':')[1]), '127.0.0.1');
    onward.on('error', () => socket.destroy());
    socket.on('close', () => onward.destroy());
    socket.pipe(onward).pipe(socket);
  });
  await new Promise<void>((resolve) => detour.listen(0, '127.0.0.1', resolve));
  return {
    way: `127.0.0.1:${(detour.address() as AddressInfo).port}`,
    close: () => void detour.close(),
  };
}
