import { setTimeout as pause } from 'node:timers/promises';
import {
  type DeliverySetup,
  deliverySetupRequests,
  localRoute,
} from '../../../shared/cloud/index.ts';
import type { Session } from '../../account/session/index.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import { ask } from '../../cloud/call/index.ts';
import {
  type Admit,
  type LocalPreparationAction,
  type LocalPreparationResult,
  type LocalWordPress,
  localAuthority,
  preparedFolder,
} from '../../local/app/index.ts';
import type { WebsiteSources } from '../../repositories/website-source/index.ts';
import { type LocalBinding, type ResolvedLocal, resolveSavedLocal } from './local-binding.ts';
import { runtimeAdmission } from './runtime-admission.ts';

export interface LocalRuntimeParts {
  deviceId: () => Promise<string>;
  session: () => Session | undefined;
  sources: Pick<WebsiteSources, 'status' | 'folders'>;
  localWordPress: LocalWordPress;
  /** Holds the records of websites that are prepared in the Local app. */
  localFolder: string;
}

/** The local website of a route that is in force, or why it isn't there. */
export type ActiveRuntime =
  (ResolvedLocal & { note?: string }) | LocalPreparationResult | typeof PREPARING;

const PREPARING = {
  provider: 'local',
  ready: false,
  state: 'attention',
  note: 'Local is being prepared in its workflow setup conversation. Continue there; the active runtime was not restarted or changed.',
} as const;

interface Website {
  orgId: string;
  siteId: string;
}

/** What the cloud says of the route in force, for this computer. */
export async function readActiveSetup(
  { deviceId }: LocalRuntimeParts,
  { api }: Session,
  website: Website,
) {
  const { orgId: org, siteId: site } = website;
  return ask(api, deliverySetupRequests.activeRuntime, {
    org,
    site,
    query: { deviceId: await deviceId() },
  });
}

/** The websites that are being brought back. */
const starting = new Set<string>();

/** Brings back the website with which the route was checked, with everything that was written there. */
export async function ensureRuntime(
  parts: LocalRuntimeParts,
  place: Website,
  signal: AbortSignal,
): Promise<ActiveRuntime | undefined> {
  // Whoever comes second finds it running.
  while (starting.has(place.siteId)) await pause(100, undefined, { signal });
  starting.add(place.siteId);
  try {
    return await bringBack(parts, place, signal);
  } finally {
    starting.delete(place.siteId);
  }
}

/**
 * What runs their pages ends with the app, and while the cloud can't be asked. Websites of the signed-in person that the
 * Local app still shows then come back by themselves.
 */
export async function bringBackLeft(parts: LocalRuntimeParts) {
  const person = parts.session();
  if (!person) return;
  for (const { path, ...website } of await parts.sources.folders())
    if (await parts.localWordPress.isLeft?.(path).catch(() => false))
      await ensureRuntime(parts, website, person.signal).catch(() => {});
}

async function bringBack(
  parts: LocalRuntimeParts,
  place: Website,
  signal: AbortSignal,
): Promise<ActiveRuntime | undefined> {
  const person = parts.session();
  if (!person) throw new Error('Sign in before starting Local WordPress.');
  const { setup, pendingLocal } = await readActiveSetup(parts, person, place);
  if (pendingLocal) return PREPARING;
  if (!setup?.owned || setup.state !== 'active' || !setup.chatId || !localRoute(setup.target.mode))
    return undefined;
  const { chatId } = setup;
  const runtime = await openRuntime(parts, person, place, { ...setup, chatId });
  const saved = setup.assessment?.localBinding;
  return saved ? runtime.showBound(saved, signal) : runtime.showPrepared(signal);
}

/** Where the WordPress of the route in force lies, whether it runs or not. Nothing on a computer that has none. */
export async function runtimeFolder(
  parts: LocalRuntimeParts,
  place: Website,
): Promise<string | undefined> {
  const person = parts.session();
  if (!person) throw new Error('Sign in before reading the Local folder.');
  const { setup } = await readActiveSetup(parts, person, place);
  if (!setup?.owned || !setup.chatId || !localRoute(setup.target.mode)) return undefined;
  const { chatId } = setup;
  const runtime = await openRuntime(parts, person, place, { ...setup, chatId });
  const folder = await runtime.folder(setup.assessment?.localBinding);
  person.signal.throwIfAborted();
  return folder;
}

async function openRuntime(
  parts: LocalRuntimeParts,
  person: Session,
  { orgId, siteId }: Website,
  { id: setupId, chatId }: DeliverySetup & { chatId: string },
) {
  const { sources, localWordPress, localFolder } = parts;
  const deviceId = await parts.deviceId();
  const asked = { org: orgId, site: siteId, query: { id: setupId, deviceId, chatId } };
  const { website } = await ask(person.api, deliverySetupRequests.runtime, asked);
  if (website.id !== siteId) throw new Error('The cloud service answered for another website.');
  const owner = { userId: person.userId, orgId, setupId, website };
  const admit: Admit = runtimeAdmission({ person, deviceId, chatId, ...owner });
  const { provision } = localWordPress;
  const prepare = (action: LocalPreparationAction, signal: AbortSignal) =>
    provision?.({ ...owner, root: localFolder, action }, signal, admit, admit);

  async function bound(saved: LocalBinding, signal: AbortSignal) {
    const source = await sources.status(orgId, siteId, signal);
    return resolveSavedLocal(saved, { website, source, localWordPress, signal });
  }

  /** Local may have been quit and opened again since the website was started, and has it switched off then. */
  async function isRunning({ binding, sourcePath }: ResolvedLocal, signal: AbortSignal) {
    if (!localWordPress.running?.(localAuthority(owner))) return false;
    const { candidates } = await localWordPress.discover(website, signal, sourcePath);
    return candidates.some(({ id, state }) => id === binding.siteId && state === 'running');
  }

  /** Starts the copy of this setup again, or answers why it can't be started. */
  async function resume({ binding }: ResolvedLocal, signal: AbortSignal) {
    const known = await prepare('status', signal);
    // Only the setup that has made a copy can start it.
    const isOther = known?.site && known.site.id !== binding.siteId;
    if (!known || known.state === 'not-created' || isOther) return undefined;
    const resumed = known.site ? await prepare('resume-runtime', signal) : known;
    return resumed?.localRuntime ? undefined : resumed?.note;
  }

  return {
    async folder(saved: LocalBinding | undefined): Promise<string> {
      const { signal } = new AbortController();
      if (saved) return (await bound(saved, signal)).wordpressPath;
      const { site } = (await prepare('status', signal)) ?? {};
      if (!site)
        throw new SafeToolError(
          'The Local WordPress folder is unavailable. Check the workflow setup.',
        );
      return preparedFolder(site.path);
    },

    async showBound(saved: LocalBinding, signal: AbortSignal): Promise<ActiveRuntime> {
      const found = await bound(saved, signal);
      await admit();
      const isStopped = found.managedRuntimeCandidate && !(await isRunning(found, signal));
      const note = isStopped ? await resume(found, signal) : undefined;
      await admit();
      return { ...found, ...(note !== undefined && { note }) };
    },

    async showPrepared(signal: AbortSignal): Promise<ActiveRuntime> {
      const resumed = await prepare('resume-runtime', signal);
      if (!resumed)
        throw new SafeToolError('Local WordPress recovery is unavailable on this computer.');
      await admit();
      if (resumed.localRuntime?.state !== 'running') throw new SafeToolError(resumed.note);
      return resumed;
    },
  };
}
