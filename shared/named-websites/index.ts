import { posix } from 'node:path';
import { isSameAddress } from '../website-address.ts';
import { commandsIn, type ScriptCommand } from './commands-in.ts';

interface Placed {
  address: string;
  /** Its folder on the server, by each of its names. */
  folders: readonly string[];
  /** Nobody has confirmed yet that it lies on this server. What lies in the folder of another website stays that one's. */
  isUnsure?: boolean | undefined;
}

/** What a command can name on a server. */
export interface Surroundings<Website extends Placed> {
  /** The login's own folder. */
  home: string;
  /** The folder in which commands begin, by each of its names. */
  begins: readonly string[];
  /** What WP-CLI is told there of its aliases. */
  aliases?: string;
  websites: readonly Website[];
}

/** To others a word without a slash may be anything, and a pattern only a text. */
const TAKES_FILES =
  /^(?:for|cd|pushd|ls|du|cat|head|tail|rm|rmdir|mv|cp|ln|touch|ch(?:mod|own|grp)|find|tar|unzip|rsync|sftp|sed|tee|php|sh|bash)$/;
const ONLY_LOOKS =
  /^(?:ls|tree|du|stat|file|cat|head|tail|wc|echo|test|\[|[ef]?grep|find|dirname|basename|readlink|realpath|sort|\w+sum)$/;
const LISTS = /^(?:ls|find|[ef]?grep)$/;
const CHANGES =
  /^(?:rm|mv|cp|ln|touch|ch(?:mod|own|grp)|setfacl|tar|unzip|rsync|sed|tee|php|sh|bash|wp|git|perl|python3?)$/;
const PATTERN = /[*?[{]/;
/** The folder around it then belongs to the website, too, where nothing else lies in it. */
const SERVED_PART = /^(?:public_html|public|htdocs|httpdocs|html|www|web|current)$/;

/**
 * The websites whose place a command names, as far as its text shows: by a path, a pattern or an address, or as part of a
 * folder that it changes with all that is in it. What lies in the folders of two belongs to the inner one.
 */
export function websitesNamed<Website extends Placed>(
  text: string,
  { home, begins, websites, aliases = '' }: Surroundings<Website>,
): Website[] {
  const folders = websites.flatMap((website) =>
    website.folders.map((folder) => ({ website, steps: stepsOf(folder) })),
  );
  const places = folders.map(({ website, steps }) => {
    const around = steps.slice(0, -1);
    const others = folders.flatMap((one) =>
      one.website === website || one.website.isUnsure ? [] : [one.steps],
    );
    const isItsOwn =
      SERVED_PART.test(steps.at(-1) ?? '') &&
      ![stepsOf(home), ...others].some((one) => around.every((step, at) => step === one[at]));
    return { website, steps: isItsOwn ? around : steps, end: endOf(steps, begins.map(stepsOf)) };
  });
  const enter = (folder: string, path: string) => {
    const whole = path
      .replace(/^\/+proc\/[^/]+\/(?:(cwd)|root)(?=\/|$)/, (_, cwd) => (cwd ? folder : ''))
      .replace(/^~([\w.-]*)(?=\/|$)/, (same, login) =>
        login && login !== posix.basename(home) ? same : home,
      )
      .replace(/\$(?:HOME\b|\{HOME\})/g, () => home)
      .replace(/\$(?:PWD\b|\{PWD\})/g, () => folder);
    return posix.resolve(folder, whole);
  };

  const named = new Set<Website>();
  const written = [...commandsIn({ text, at: begins }, enter)];
  const aliased = written.flatMap(({ words }) =>
    words.flatMap((word) => meaningOf(word, aliases) ?? []),
  );
  const commands = [...written, ...commandsIn({ text: aliased.join('\n'), at: [home] }, enter)];
  for (const [index, command] of commands.entries()) {
    const { program, words, at } = command;
    for (const [, address = ''] of words.map((word) => /^--url=(.+)/.exec(word) ?? []))
      for (const website of websites)
        if (isSameAddress(address, website.address)) named.add(website);

    const changesAll =
      goesThrough(command) || changesInLoop(commands.slice(index, index + LONGEST_LOOP));
    const takesAll = changesAll || (TAKES_FILES.test(program) && !ONLY_LOOKS.test(program));
    for (const { path, isWhole } of pathsIn(command))
      for (const folder of at) {
        const steps = stepsOf(enter(folder, path));
        const met = places.flatMap((place) => {
          const way = wayTo(place.steps, steps);
          return way ? [{ ...place, way }] : [];
        });
        const entered = met.filter(({ way, website }) => way === 'into' && !website.isUnsure);
        for (const { website, steps: own, way } of met) {
          const isNamed =
            way === 'into'
              ? !entered.some((other) => isBelow(other.steps, own))
              : isWhole && (way === 'among' ? takesAll : changesAll);
          if (isNamed) named.add(website);
        }
        for (const { website, end } of places) if (holds(steps, end)) named.add(website);
      }
  }
  return [...named];
}

/** The places of an alias. One that only names others, as "@all" does, may mean all of them. */
function meaningOf(word: string, aliases: string): string | undefined {
  if (!word.startsWith('@')) return;
  const own = aliases.split(/^(?=@)/m).find((alias) => alias.startsWith(`${word}:`));
  if (own?.includes('/')) return own;
  return own || word === '@all' ? aliases : undefined;
}

const stepsOf = (path: string) => posix.resolve('/', path).split('/').filter(Boolean);

const isBelow = (one: readonly string[], other: readonly string[]) =>
  one.length > other.length && other.every((step, index) => step === one[index]);

/**
 * What sets a folder apart from where commands begin. It names the folder also behind a link, or where a program puts the
 * way to it before it. A single name could be anything.
 */
function endOf(folder: readonly string[], begins: readonly (readonly string[])[]) {
  const apart = begins.map((own) => folder.findIndex((step, index) => step !== own[index]));
  const end = folder.slice(Math.max(0, ...apart));
  return apart.includes(-1) || end.length < 2 ? undefined : end;
}

const holds = (path: readonly string[], part: readonly string[] | undefined) =>
  part !== undefined &&
  path.some((_, from) => part.every((step, index) => step === path[from + index]));

/** The words that may be paths, and what stands in them behind an option, a name or a sign. */
const pathsIn = ({ program, words }: ScriptCommand) =>
  words.flatMap((word, index) => {
    // These say what is left alone, or chosen among files that are named elsewhere.
    if (!word || /^--exclude/.test(word) || /^-i?(?:path|name)$/.test(words[index - 1] ?? ''))
      return [];
    // Loops go over the addresses of pages, not over a whole server.
    if (program === 'for' && word === '/') return [];
    const takesFiles = TAKES_FILES.test(program);
    const isPath = (part: string) =>
      takesFiles ||
      /^[~$]\S*$|\/./.test(part) ||
      word === `--path=${part}` ||
      (/^\.\.?$/.test(part) && ONLY_LOOKS.test(program));
    const parts = word.split(/^-\w|[=:,\s'"]/).filter((part) => part && part !== word);
    return [
      ...(takesFiles || /^[~/.]/.test(word) || !PATTERN.test(word)
        ? [{ path: word, isWhole: true }]
        : []),
      ...parts.filter((part) => !PATTERN.test(part)).map((path) => ({ path, isWhole: false })),
    ].filter(({ path }) => isPath(path));
  });

/** How a path meets a folder: it leads into it, takes it among others by a pattern, or names one around it. */
function wayTo(folder: readonly string[], path: readonly string[]) {
  const shared = Math.min(folder.length, path.length);
  for (let step = 0; step < shared; step++) if (!fits(path[step] ?? '', folder[step] ?? '')) return;
  if (path.length < folder.length) return 'around';
  return path.length > folder.length || path.join('/') === folder.join('/') ? 'into' : 'among';
}

/** A pattern with more of them could take for ever to compare: only its ends count. */
const MOST_SIGNS = 4;

/** Whether a shell would take this name for the pattern. */
function fits(pattern: string, name: string): boolean {
  if (pattern === name) return true;
  const [start = '', ...others] = pattern.split(PATTERN);
  if (others.length > MOST_SIGNS) return name.startsWith(start);
  return others.length > 0 && new RegExp(`^${sourceOf(pattern)}$`).test(name);
}

const sourceOf = (pattern: string): string =>
  pattern.replace(/\[[^\]]+\]|\{([^{}]*)\}|\W/g, (sign, choices?: string) => {
    if (choices !== undefined) return `(?:${choices.split(',').map(sourceOf).join('|')})`;
    if (sign === '*') return '.*';
    return sign === '?' || sign.length > 1 ? '.' : `\\${sign}`;
  });

/** Whether a command changes all that lies in a folder that it is given, or hands it on to one that may. */
function goesThrough({ program, words, reader }: ScriptCommand): boolean {
  // By a link all that lies there has a name that shows nothing any more.
  if (program === 'ln') return true;
  if (LISTS.test(program) && reader && CHANGES.test(reader)) return true;
  let [changes, isDeep, isHandedOn] = [false, false, false];
  for (const word of words) {
    if (isHandedOn && !/^-|^\d+$|^\{\}$/.test(word)) {
      if (!ONLY_LOOKS.test(word)) return true;
      isHandedOn = false;
    }
    if (/^--?delete/.test(word)) return true;
    isHandedOn ||= /^(?:-exec(?:dir)?|-ok(?:dir)?|xargs)$/.test(word);
    changes ||= /^(?:rm|ch(?:mod|own|grp)|setfacl)$/.test(word);
    isDeep ||= /^-\w*[rR]|^--recursive/.test(word);
  }
  return changes && isDeep;
}

const LONGEST_LOOP = 50;

/** Whether the first of these commands begins a loop over what it lists, and the loop changes something. */
function changesInLoop([first, ...next]: readonly ScriptCommand[]): boolean {
  const words = first?.words ?? [];
  const loops =
    first?.program === 'for' ||
    (first?.reader === 'for' && LISTS.test(first.program)) ||
    words.some((word, index) => word === 'while' && words[index - 1] === '|');
  if (!loops) return false;
  const end = next.findIndex(({ words }) => words[0] === 'done');
  return next.slice(0, end < 0 ? next.length : end).some(({ program }) => CHANGES.test(program));
}
