import { z } from 'zod';
import type { UpdateState } from '../../../shared/bridge/index.ts';
import { withTimeLimit } from '../../base/time-limit/index.ts';

const POLICY_TIME = 10_000;
const MOST_CHARACTERS = 2_000_000;

/** A plain name, so that its address always lies directly below the feed's. */
const fileName = (extension: string) =>
  z
    .string()
    .regex(new RegExp(`^[A-Za-z0-9._-]*\\.${extension}$`))
    .optional()
    .catch(undefined);

const policyEntry = z.object({
  version: z.string(),
  signed: z.boolean(),
  automaticUpdates: z.unknown().optional(),
  files: z.object({ exe: fileName('exe'), zip: fileName('zip'), dmg: fileName('dmg') }),
});
/** What one channel may install now. The entries of other channels don't matter, whatever they hold. */
type PolicyEntry = z.infer<typeof policyEntry>;

const releasePolicy = z.object({ rings: z.record(z.string(), z.unknown()) });

/** The installer files of a release, by which it is known again. */
export type Installers = { exe: string } | { zip: string; dmg: string };

export interface OfferedRelease {
  version: string;
  files?: readonly { url: string }[];
}

export interface Eligibility {
  signed: boolean;
  /** Otherwise the person installs it by hand. */
  automatic: boolean;
  downloadUrl: string;
  installers: Installers;
}

/** The feed's own statement of what each channel may install on this system. */
export async function readReleasePolicy(feedBase: string, windows: boolean): Promise<unknown> {
  const file = windows ? 'windows-releases.json' : 'releases.json';
  const text = await withTimeLimit(POLICY_TIME, undefined, async (signal) => {
    const answer = await fetch(`${feedBase}/${file}`, {
      cache: 'no-store',
      redirect: 'error',
      signal,
    });
    if (!answer.ok) throw new Error('Release policy unavailable');
    return answer.text();
  }).catch((error) => {
    throw error instanceof DOMException && error.name === 'TimeoutError'
      ? new Error('The release policy timed out', { cause: error })
      : error;
  });
  if (text.length > MOST_CHARACTERS) throw new Error('Release policy too large');
  return JSON.parse(text);
}

const entryOf = (policy: unknown, channel: UpdateState['channel']): PolicyEntry | undefined =>
  policyEntry.safeParse(releasePolicy.safeParse(policy).data?.rings[channel]).data;

/** How an offered release may be installed; nothing where the policy doesn't name exactly this one. */
export function releaseEligibility(
  policy: unknown,
  channel: UpdateState['channel'],
  offered: OfferedRelease,
  feedBase: string,
  windows: boolean,
): Eligibility | undefined {
  const entry = entryOf(policy, channel);
  if (entry?.version !== offered.version) return undefined;
  const { signed, files } = entry;
  const names = offered.files?.map(({ url }) => url) ?? [];
  const addressOf = (name: string) => `${feedBase}/${name}`;
  if (windows) {
    const { exe } = files;
    const isNamedAfterIt = exe === `Brightfen-Trellane-${offered.version}-windows-x64.exe`;
    const isAdmitted = signed || entry.automaticUpdates === true;
    if (!exe || !isNamedAfterIt || !isAdmitted || names.length !== 1 || names[0] !== exe)
      return undefined;
    return { signed, automatic: true, downloadUrl: addressOf(exe), installers: { exe } };
  }
  const { zip, dmg } = files;
  if (!zip || !dmg || new Set(names).size !== 2 || !names.includes(zip) || !names.includes(dmg))
    return undefined;
  return { signed, automatic: signed, downloadUrl: addressOf(dmg), installers: { zip, dmg } };
}

/** Whether a release that is ready may still be installed. Without a policy nothing speaks against it. */
export function policyOffers(
  policy: unknown,
  channel: UpdateState['channel'],
  version: string | undefined,
  installers: Installers | undefined,
  windows: boolean,
): boolean {
  if (policy === undefined) return true;
  const entry = entryOf(policy, channel);
  const isAdmitted = entry?.signed || (windows && entry?.automaticUpdates === true);
  if (!entry || entry.version !== version || !isAdmitted) return false;
  if (!installers) return true;
  return 'exe' in installers
    ? entry.files.exe === installers.exe
    : entry.files.zip === installers.zip && entry.files.dmg === installers.dmg;
}
