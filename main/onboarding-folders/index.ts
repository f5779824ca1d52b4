import { cp, lstat, mkdir, readFile, realpath, rename, rm } from 'node:fs/promises';
import { dirname, join, parse, relative, sep } from 'node:path';
import { z } from 'zod';
import { type DeliveryMode, deliveryMode } from '../../shared/cloud/index.ts';
import { hashOf } from '../../shared/hash.ts';
import { hasCode } from '../errors/index.ts';
import { atomicFile, standingAt } from '../files/index.ts';
import type { WebsiteSources } from '../website-source/index.ts';

interface OnboardingFoldersOptions {
  /** Keeps what people have chosen. */
  root: string;
  /** The signed-in person; nobody while somebody signs out. */
  actor: () => string | undefined;
  sources: Pick<WebsiteSources, 'destination' | 'get' | 'rebind'>;
  /** Lets the person pick a folder, beginning at this one. */
  choose: (folder: string) => Promise<string | undefined>;
}

interface Website {
  id: string;
  url: string;
}

export interface WebsiteFolder {
  path: string;
  /** It is an installation of WordPress on this computer. */
  local: boolean;
  /** It was chosen, and the website's files are still elsewhere. */
  pending: boolean;
}

const choice = z.strictObject({ path: z.string().min(1), mode: deliveryMode });
type Choice = z.infer<typeof choice>;

/** Where the person wants the working files of their websites on this computer. */
export function createOnboardingFolders({
  root,
  actor,
  sources,
  choose,
}: OnboardingFoldersOptions) {
  /** Puts a copy of the website's files into the chosen folder. The former one stays as it is. */
  async function move(orgId: string, website: Website, chosen: Choice, check: () => void) {
    const site = { orgId, siteId: website.id };
    const found = await sources.get(orgId, website.id, website.url);
    check();
    if (!found.bound || found.path === chosen.path) return chosen;
    const folder = await plainFolder(chosen.path);
    const target = join(folder, `brightfen-source-${website.id.slice(0, 8)}`);
    // The same folder as before was chosen.
    if (target === found.path) return { ...chosen, path: target };
    if (isInside(found.path, target) || isInside(target, found.path))
      throw new Error('Choose a folder outside the existing website source.');
    if (!(await standingAt(target))) await copyWhole(found.path, target);
    await sources.rebind(site, target, new AbortController().signal, async () => {
      check();
      await plainFolder(chosen.path);
    });
    return { ...chosen, path: target };
  }

  return async function handle(
    action: 'choose' | 'prepare' | 'status',
    orgId: string,
    website: Website,
    mode: DeliveryMode,
  ): Promise<WebsiteFolder> {
    const person = actor();
    if (!person) throw new Error('Sign in before choosing a website folder.');
    const check = () => {
      if (actor() !== person) throw new Error('The signed-in account changed.');
    };
    const file = join(root, `${hashOf(JSON.stringify([person, orgId, website.id]))}.json`);
    const save = async (made: Choice) => {
      await mkdir(root, { recursive: true, mode: 0o700 });
      check();
      await atomicFile(file, JSON.stringify(made));
    };
    const saved = await readChoice(file);
    check();
    const current = await sources.destination({ orgId, siteId: website.id }, website.url);
    check();
    // One for another route waits until the website has that route again.
    let chosen = saved?.mode === mode ? saved : undefined;

    if (action === 'choose') {
      const picked = await choose(chosen?.path ?? current);
      check();
      if (picked) {
        chosen = { path: await plainFolder(picked), mode };
        await save(chosen);
      }
    }
    if (action === 'prepare') {
      if (chosen && chosen.path !== current) {
        chosen = await move(orgId, website, chosen, check);
        await save(chosen);
      } else {
        // The website itself is copied from its server, whatever there is of its source.
        await sources.get(orgId, website.id, website.url).catch(() => {});
      }
    }
    check();
    const path = chosen?.path ?? current;
    return { path, local: false, pending: path !== current };
  };
}

async function readChoice(file: string): Promise<Choice | undefined> {
  try {
    return choice.parse(JSON.parse(await readFile(file, 'utf8')));
  } catch (error) {
    if (hasCode(error, 'ENOENT')) return undefined;
    throw error;
  }
}

/** The folder's real path. A link on the way could lead elsewhere tomorrow. */
async function plainFolder(folder: string): Promise<string> {
  const { root } = parse(folder);
  let path = root;
  for (const step of ['', ...folder.slice(root.length).split(sep).filter(Boolean)]) {
    path = join(path, step);
    if (!(await lstat(path)).isDirectory())
      throw new Error('Choose a folder without linked parent directories.');
  }
  return realpath(folder);
}

const isInside = (folder: string, path: string) =>
  !relative(folder, path).startsWith('..') && !parse(relative(folder, path)).root;

/** Beside its place until it is whole: what a sudden end leaves behind is in nobody's way. */
async function copyWhole(from: string, to: string) {
  const beside = join(dirname(to), `.${parse(to).base}.part`);
  await rm(beside, { recursive: true, force: true });
  await cp(from, beside, {
    recursive: true,
    preserveTimestamps: true,
    errorOnExist: true,
    force: false,
    verbatimSymlinks: true,
  });
  await rename(beside, to);
}
