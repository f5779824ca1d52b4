import type { PersonalServices } from './account/personal-services/index.ts';

/** One for each member, in the order in which a sign-out lets go of them. */
const names = Object.keys({
  cancelProviderLogin: true,
  resetTerminals: true,
  clearServiceConnectors: true,
  clearRepositories: true,
  forgetWebsiteSources: true,
  stopHostingChatBrowser: true,
  stopLocalWordPress: true,
  stopWebsiteCopies: true,
  stopWebsiteClones: true,
  finishContextUploads: true,
  stopContextUploads: true,
  stopKeptReplies: true,
  forgetHostingConnectors: true,
  clearActionNotices: true,
  clearProviderSessions: true,
  signedOut: true,
  reconcileSupport: true,
  sendKeptReplies: true,
} satisfies Record<keyof PersonalServices, true>) as (keyof PersonalServices)[];

/** The services of a person's computer, which write down what they are asked to let go of. */
export function recordingServices() {
  const calls: (keyof PersonalServices)[] = [];
  const services = Object.fromEntries(
    names.map((name) => [name, () => void calls.push(name)]),
  ) as unknown as PersonalServices;
  return { services, calls };
}

/** What a sign-out lets go of, in its order. */
export const letGoAtSignOut = names.filter(
  (name) => !['reconcileSupport', 'sendKeptReplies', 'finishContextUploads'].includes(name),
);
