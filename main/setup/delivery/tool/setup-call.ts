import { z } from 'zod';
import {
  type AnswerOf,
  type DeliverySetup,
  deliverySetupRequests,
  isPending,
  reading,
} from '../../../../shared/cloud/index.ts';
import type { Session } from '../../../account/session/index.ts';
import type { AgentToolOptions } from '../../../ai/agent-tools/index.ts';
import { SafeToolError } from '../../../base/errors/index.ts';
import { ask } from '../../../cloud/call/index.ts';
import { type LocalWordPress, preparedFolder } from '../../../local/app/index.ts';
import type { WebsiteSources } from '../../../repositories/website-source/index.ts';
import type { WorkRecord } from '../../launched-work/index.ts';
import type { SetupBackups } from '../backups.ts';
import {
  type LocalBinding,
  type LocalSelection,
  resolveSavedLocal,
  resolveSkillLocal,
} from '../local-binding.ts';
import { runtimeAdmission } from '../runtime-admission.ts';

/** What a pending setup is read and changed with, also without a reply. */
export interface SetupOptions
  extends Pick<AgentToolOptions, 'api' | 'orgId' | 'chatId' | 'siteId' | 'deviceId' | 'signal'> {
  /** Whom the reply is for. */
  person: Session;
  /** Who asks, in every request about the setup. */
  computer: () => Promise<{ deviceId: string; startId: string; formerStartId?: string }>;
  /** The work that the reply's conversation serves. */
  owner: () => Promise<WorkRecord | undefined>;
  sources: Pick<WebsiteSources, 'status' | 'adopt' | 'rebind'>;
  /** Missing where this computer can keep none. */
  backups: SetupBackups | undefined;
  localWordPress: LocalWordPress;
  /** Holds the records of websites that are prepared in the Local app. */
  localFolder: string;
}

/** What was left of a setup, once its checks had all passed. */
export interface Activation {
  revision: number;
  assessmentId: string;
}

export interface SetupToolOptions
  extends SetupOptions,
    Pick<AgentToolOptions, 'showStep' | 'attachWebsite' | 'permits'> {
  /** Ends the reply's work on other websites, and brings what it learned there to the cloud. */
  closeStaging: () => Promise<void>;
  /** Others' work on the website outlasts what a tool can wait: the setup goes on by itself after it. */
  goOnOnceFree: (activation: Activation | undefined) => Promise<unknown>;
}

/** A service that can't tell who else is at work stops what others might be hurt by, and nothing else. */
const setupContext = reading(
  deliverySetupRequests.context,
  deliverySetupRequests.context.answer.extend({
    waitingForResponses: z.boolean().optional().catch(undefined),
  }),
);
export type SetupContext = AnswerOf<typeof setupContext>;

export type SetupCall<Options extends SetupOptions = SetupToolOptions> = Awaited<
  ReturnType<typeof openSetup<Options>>
>;

/** Others' work on the website has not ended in time. */
export class WebsiteTaken extends SafeToolError {}

/** The longest that a call may wait for others, so that the AI tool does not give it up. */
const LONGEST_WAIT = 100_000;
const LOOK_EVERY = 3_000;

/** The setup that a reply works on. Who asks comes from the reply alone, never from the agent. */
export async function openSetup<Options extends SetupOptions>(options: Options) {
  const { api, orgId, chatId, signal } = options;
  const latest = Date.now() + LONGEST_WAIT;

  function assertAccess(): string {
    signal.throwIfAborted();
    if (!options.siteId || options.person.signal.aborted)
      throw new SafeToolError('Website setup access changed. Sign in and reopen its conversation.');
    return options.siteId;
  }
  const siteId = assertAccess();
  const owner = await options.owner();
  const computer = await options.computer();
  assertAccess();
  if (owner?.process !== 'website-workflow-setup' || owner.siteId !== siteId)
    throw new SafeToolError('This conversation does not own a workflow setup.');
  const id = owner.operationId;
  const place = { org: orgId, site: siteId };

  const isThis = (setup: DeliverySetup | null): setup is DeliverySetup =>
    setup?.owned === true && setup.id === id && setup.chatId === chatId;

  /** Nothing once the setup isn't pending any more, or has moved to another conversation. */
  async function read(): Promise<SetupContext | undefined> {
    const context = await ask(api, setupContext, {
      ...place,
      query: { ...computer, chatId },
    });
    assertAccess();
    return isThis(context.setup) && isPending(context.setup) ? context : undefined;
  }

  /** Refuses once the setup is another one than the agent has read. Long steps ask again and again. */
  async function unchanged(revision: number): Promise<SetupContext> {
    const context = await read();
    if (context?.setup.revision !== revision)
      throw new SafeToolError(
        'Setup changed before this operation. Existing folders were preserved.',
      );
    return context;
  }

  async function context(): Promise<SetupContext> {
    const found = await read();
    if (!found) throw new SafeToolError('This setup is no longer pending in this conversation.');
    return found;
  }

  /** What the website's local copy is found by, at this moment. */
  async function sought(source?: { bound: true; path: string; repository: string }) {
    const { website } = await context();
    return {
      website: { id: siteId, url: website.url },
      source: source ?? (await options.sources.status(orgId, siteId, signal)),
      localWordPress: options.localWordPress,
      signal,
    };
  }

  /** The folder in the Local app of the copy that this setup can start, whether it is there yet or not. */
  async function ownCopy(): Promise<string | undefined> {
    const { localWordPress, localFolder: root, person } = options;
    const { website } = await context();
    const { url } = website;
    const asked = { root, userId: person.userId, orgId, setupId: id, website: { id: siteId, url } };
    const found = await localWordPress.provision?.(
      { ...asked, action: 'status' },
      signal,
      async () => void assertAccess(),
    );
    return found?.destination?.path;
  }

  return {
    options,
    siteId,
    place,

    /** The website on this computer that the agent has chosen, with the bound source or with one that may be bound. */
    async local(selection: LocalSelection, source?: Parameters<typeof sought>[0]) {
      const found = await resolveSkillLocal(selection, await sought(source));
      const own = found.managedRuntimeCandidate && (await ownCopy());
      if (own !== undefined && found.wordpressPath !== preparedFolder(own))
        throw new SafeToolError(OTHERS_COPY);
      return found;
    },
    ownCopy,
    /** The same one as when the route was checked. */
    savedLocal: async (saved: LocalBinding) => resolveSavedLocal(saved, await sought()),

    /** This setup once its route is active; then there is nothing more to prepare. */
    async active(): Promise<DeliverySetup | undefined> {
      const { setup } = await ask(api, deliverySetupRequests.read, {
        ...place,
        query: computer,
      });
      assertAccess();
      return isThis(setup) && setup.state === 'active' ? setup : undefined;
    },

    context,

    /** What a request that changes the setup says of its sender. */
    sender: (revision: number) => ({ id, ...computer, chatId, revision }),

    /** The right to let a local website of this setup run, also when the reply has ended. */
    keepsRuntime: (website: { id: string; url: string }) =>
      runtimeAdmission({ ...options, setupId: id, website }),

    unchanged,

    /** The same, once nobody else works on the website. */
    async undisturbed(revision: number, refusal = OTHERS_WORK): Promise<void> {
      for (;;) {
        const { waitingForResponses } = await unchanged(revision);
        if (waitingForResponses === false) return;
        if (waitingForResponses === undefined) throw new SafeToolError(UNKNOWN_WORK);
        if (Date.now() > latest) throw new WebsiteTaken(refusal);
        await new Promise((resolve) => setTimeout(resolve, LOOK_EVERY));
      }
    },
  };
}

const OTHERS_COPY =
  'This copy in Local was prepared by another app profile, account or setup, which alone can start it. Make a separate copy with local-create, and bind the source that is placed there.';
const OTHERS_WORK =
  'Let the other website responses finish before switching its source folder or importing data. Continue this setup afterward; existing files are preserved.';
const UNKNOWN_WORK =
  'The cloud service could not confirm that source switching is safe. Existing files are preserved; retry setup.';
