import { mkdir, readFile, realpath, rm } from 'node:fs/promises';
import { basename, dirname, join, parse, relative, sep } from 'node:path';
import { z } from 'zod';
import { type DeliveryMode, deliveryMode, localRoute } from '../../../shared/cloud/index.ts';
import { hashOf } from '../../../shared/hash.ts';
import type { AiSelection } from '../../../shared/runs/index.ts';
import type { Session } from '../../account/session/index.ts';
import {
  hasCode,
  SafeToolError,
  SourceUnfit,
  WorkflowSetupEnded,
} from '../../base/errors/index.ts';
import { atomicFile, copyWhole, standingAt } from '../../base/files/index.ts';
import {
  chosenFolderMissing,
  sourceFingerprint,
  type WebsiteSources,
} from '../../repositories/website-source/index.ts';
import {
  installationAt,
  installationSetup,
  installationsIn,
  type LocalInstallations,
  setupFor,
  startSetup,
} from './local-installation.ts';

interface OnboardingFoldersOptions {
  /** Keeps what people have chosen. */
  root: string;
  session: () => Session | undefined;
  sources: Pick<WebsiteSources, 'destination' | 'get' | 'getToMove' | 'isOthers' | 'rebind'>;
  installations: LocalInstallations;
  /** Lets the person pick a folder, beginning at this one. */
  choose: (folder: string) => Promise<string | undefined>;
}

type Action = 'choose' | 'prepare' | 'status';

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
  /** Why they can't be put into the folder that was chosen last, which therefore no longer counts. */
  refusal?: string | undefined;
}

const choice = z.strictObject({
  path: z.string().min(1),
  mode: deliveryMode,
  /** Of the site in the Local app, on the routes that begin there. */
  localId: z.string().optional(),
  /** The folder of that site, where it was picked itself: then whichever installation the setup prepares there is meant. */
  localSite: z.string().optional(),
  setup: installationSetup.optional(),
  refusal: z.string().optional(),
});
type Choice = z.infer<typeof choice>;

interface Work {
  person: Session;
  site: { orgId: string; siteId: string };
  website: Website;
  /** Where the files are now. */
  current: string;
  /** Throws once another person is signed in. */
  check: () => void;
  save: (made: Choice) => Promise<void>;
}

/** Where the person wants the working files of their websites on this computer. */
export function createOnboardingFolders(options: OnboardingFoldersOptions) {
  const { root, session, sources, installations, choose } = options;

  /** Puts a copy of the website's files into the chosen folder. The former one stays as it is. */
  async function move({ site, website, check }: Work, chosen: Choice) {
    const picked = pickedIn(chosen, website);
    await plainFolder(picked);
    const found = await sources.getToMove(site.orgId, site.siteId, website.url);
    check();
    if (!found.bound || found.path === chosen.path) return chosen;
    const folder = await plainFolder(picked);
    // The same folder as before was chosen.
    if (isAmong(found.path, folder, website)) return { ...chosen, path: found.path };
    if (isInside(found.path, folder) || isInside(join(folder, nameFor(website)), found.path))
      throw new SafeToolError('Choose a folder outside the existing website source.');
    const target = await copyInto(folder, nameFor(website), found.path, (path) =>
      sources.isOthers(site, path),
    );
    await sources.rebind(site, target, new AbortController().signal, async () => {
      check();
      await plainFolder(picked);
    });
    return { ...chosen, path: target };
  }

  /** Nothing else is prepared until a setup of the route has put the chosen installation into force. */
  async function verify(work: Work, chosen: Choice, selection: AiSelection | undefined) {
    if (!selection)
      throw new SafeToolError('Select an AI model to verify the new Local installation.');
    const begin = async (recorded: NonNullable<Choice['setup']> | undefined): Promise<unknown> => {
      const setup = recorded ?? (await setupFor(work.person.api, chosen.localId ?? '', work.site));
      await work.save({ ...chosen, setup });
      work.check();
      return startSetup(setup, work.site, selection, installations);
    };
    await begin(chosen.setup).catch((error) => {
      if (chosen.setup && error instanceof WorkflowSetupEnded) return begin(undefined);
      throw error;
    });
    throw new SafeToolError(
      'The selected Local installation is being verified in Workflow. Continue there, then prepare this computer.',
    );
  }

  async function currentFolder(
    action: Action,
    { orgId, siteId }: Work['site'],
    website: Website,
    local: boolean,
  ) {
    if (!local) return sources.destination({ orgId, siteId }, website.url);
    return installations.folder(orgId, siteId).catch((error) => {
      // Local may be closed, which keeps nobody from reading how their copy stands.
      if (action !== 'status') throw error;
      return undefined;
    });
  }

  return async function handle(
    action: Action,
    orgId: string,
    website: Website,
    mode: DeliveryMode,
    selection?: AiSelection,
  ): Promise<WebsiteFolder | undefined> {
    const person = session();
    if (!person) throw new SafeToolError('Sign in before choosing a website folder.');
    const check = () => {
      person.signal.throwIfAborted();
    };
    const file = join(root, `${hashOf(JSON.stringify([person.userId, orgId, website.id]))}.json`);
    const save = async (made: Choice) => {
      await mkdir(root, { recursive: true, mode: 0o700 });
      check();
      await atomicFile(file, JSON.stringify(made));
    };
    const saved = await readChoice(file);
    check();
    // One for another route waits until the website has that route again.
    let chosen = saved?.mode === mode ? saved : undefined;
    const local = localRoute(mode);
    if (local && action === 'prepare' && !chosen) return undefined;
    const site = { orgId, siteId: website.id };
    let current = await currentFolder(action, site, website, local);
    check();
    if (current === undefined) {
      if (action !== 'choose') return undefined;
      throw new SafeToolError('Finish the Local workflow setup before choosing its folder.');
    }
    const work = { person, site, website, current, check, save };

    const isThere = ({ path, localSite }: Choice) =>
      path === current ||
      (localSite && installationsIn(localSite).some((folder) => folder === current)) ||
      // An update has put newer files beside the former ones.
      (!local && isAmong(path, dirname(current ?? ''), website));
    const pending = () => (chosen && !chosen.refusal && !isThere(chosen) ? chosen : undefined);

    if (action === 'choose') {
      const picked = await choose(chosen?.path ?? current);
      check();
      if (picked) {
        const path = await plainFolder(picked);
        const found = local
          ? await installationAt(path, website, current, installations)
          : { path };
        chosen = { ...found, mode };
        await save(chosen);
      }
    }
    if (action === 'prepare') {
      const wanted = pending();
      if (wanted) {
        if (local) await verify(work, wanted, selection);
        chosen = await move(work, wanted).catch((error) => {
          if (error instanceof SourceUnfit) return { ...wanted, refusal: error.message };
          throw error;
        });
        await save(chosen);
        if (!chosen.refusal) current = chosen.path;
      } else if (!local) {
        // The website itself is copied from its server, whatever there is of its source.
        const found = await sources.get(orgId, website.id, website.url).catch(() => undefined);
        if (chosen?.refusal && found?.bound && (await isFit(found.path))) {
          // The reason is mended. Nobody expects the files to move now: they can choose the folder again.
          await rm(file);
          chosen = undefined;
        }
      }
    }
    check();
    const awaited = pending();
    return awaited
      ? { path: awaited.path, local, pending: true }
      : { path: current, local, pending: false, refusal: chosen?.refusal };
  };
}

/** What a website's own folder is called in the one that the person has picked. */
const nameFor = ({ id }: Website) => `brightfen-source-${id.slice(0, 8)}`;

/** Whether it is the website's own folder in that one, made for this choice or by an update after it. */
const isAmong = (path: string, folder: string, website: Website) =>
  dirname(path) === folder &&
  [nameFor(website), 'website-source'].some((name) => basename(path).startsWith(name));

/** The folder that the person has picked. Once the files were there, the choice names their own folder in it. */
const pickedIn = ({ path }: Choice, website: Website) =>
  isAmong(path, dirname(path), website) ? dirname(path) : path;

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
    const found = await standingAt(path);
    if (!found) throw chosenFolderMissing(folder);
    if (!found.isDirectory())
      throw new SafeToolError('Choose a folder without linked parent directories.');
  }
  return realpath(folder);
}

const isInside = (folder: string, path: string) =>
  !relative(folder, path).startsWith('..') && !parse(relative(folder, path)).root;

const isFit = (source: string) =>
  sourceFingerprint(source, new AbortController().signal).then(
    () => true,
    () => false,
  );

/** Copies the files into a folder of their own. One that holds something else, such as a former repository, stays. */
async function copyInto(
  folder: string,
  name: string,
  from: string,
  isOthers: (path: string) => Promise<boolean>,
): Promise<string> {
  const { signal } = new AbortController();
  // What can't be compared gets no copy: nobody would work in it.
  const wanted = await sourceFingerprint(from, signal);
  for (let count = 1; ; count++) {
    const target = join(folder, count > 1 ? `${name}-${count}` : name);
    if (!(await standingAt(target))) {
      await copyWhole(from, target);
      return target;
    }
    if (await isOthers(target)) continue;
    const found = await sourceFingerprint(target, signal).catch(() => undefined);
    if (found === wanted) return target;
  }
}
