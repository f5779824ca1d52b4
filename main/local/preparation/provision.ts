import { hasCode } from '../../base/errors/index.ts';
import { keyedQueue, standingAt } from '../../base/files/index.ts';
import {
  type LocalPreparationAction,
  LocalPreparationError,
  type LocalPreparationRequest,
  type LocalPreparationResult,
  localApi,
} from '../app/index.ts';
import {
  firstAllocation,
  isMadeBySetup,
  type LocalAllocation,
  layoutOf,
  nextAllocation,
  ownerOf,
  reserve,
  savedAllocation,
} from './allocation.ts';
import { checkLeave, type Leave } from './leave.ts';
import { type Provisioning, recordPlaces } from './provisioning.ts';
import { isLost, reservedSite } from './reserved-site.ts';
import { chooseSite } from './site-choice.ts';
import { type StepParts, takeStep } from './site-steps.ts';

export interface ProvisioningParts extends StepParts {
  /** Of the person whose Local app it is. */
  home: string;
}

/** These answer at once, also while a long step runs. */
const QUICK: readonly LocalPreparationAction[] = ['create', 'status', 'environment'];

/** An agent that has waited too long for a step asks for it again, and the first one still runs. */
const inTurn = keyedQueue();

/**
 * Takes one step of making a website of its own in the Local app, and says what comes next. Every call finds out anew
 * where the website stands, so one that was cut off is simply made again. Another site is asked for only where Local has
 * lost the first, or the person wants one, and nothing of a person's is changed or removed.
 */
export function provisionLocalWordPress(
  parts: ProvisioningParts,
  request: LocalPreparationRequest,
  leave: Leave,
): Promise<LocalPreparationResult> {
  const lane = QUICK.includes(request.action) ? request.action : 'step';
  return inTurn(JSON.stringify([...ownerOf(request), lane]), () =>
    provision(parts, request, leave),
  );
}

async function provision(
  parts: ProvisioningParts,
  request: LocalPreparationRequest,
  leave: Leave,
): Promise<LocalPreparationResult> {
  const { home } = parts;
  const { signal, admit } = leave;
  await checkLeave(leave);
  const saved = await savedAllocation(request).then(
    (held) => ({ held }),
    () => undefined,
  );
  if (!saved)
    return {
      provider: 'local',
      ready: false,
      state: 'attention',
      note: 'The saved Local allocation could not be verified. Existing sites were preserved; inspect the saved setup before creating another site.',
    };

  const { held } = saved;
  const provisioningOf = (allocation: LocalAllocation): Provisioning => ({
    home,
    request,
    provider: (payload) => localApi(home, payload, signal),
    leave,
    held,
    allocation,
    ...layoutOf(home, request, allocation),
  });
  let provisioning = provisioningOf(held ?? firstAllocation(request));
  const answer = (
    outcome: Omit<LocalPreparationResult, 'provider' | 'ready'>,
  ): LocalPreparationResult => ({
    provider: 'local',
    ready: false,
    destination: provisioning.target,
    ...outcome,
  });
  try {
    const wantsAnother = held && request.localCopy === 'new' && !isMadeBySetup(request, held);
    if (held && request.action === 'create' && (wantsAnother || (await isLost(provisioning)))) {
      await parts.stopRuntime(provisioning.target.path);
      provisioning = provisioningOf(nextAllocation(request, held));
    }
    const isRequested = await standingAt(recordPlaces(provisioning.records).intent);
    if (!isRequested) {
      if (request.action !== 'create')
        return answer({
          state: 'not-created',
          note: 'No new Local site has been requested for this setup.',
        });
      const chosen = await chooseSite(provisioning);
      if ('note' in chosen) return answer(chosen);
      provisioning = chosen;
    }
    const reserved = await reservedSite(provisioning);
    if ('note' in reserved) return answer(reserved);
    await reserve(request, provisioning, leave);
    return answer({
      state: 'created',
      note: siteNote(provisioning.allocation.site?.name, !isRequested),
      site: reserved.place,
      ...(await takeStep(parts, provisioning, reserved)),
    });
  } catch (error) {
    signal.throwIfAborted();
    if (hasCode(error, 'ENOSPC', 'EDQUOT'))
      return answer({
        state: 'attention',
        note: 'There is not enough free space to prepare this separate website copy.',
      });
    if (!(error instanceof LocalPreparationError))
      return answer({
        state: 'attention',
        note: 'Local preparation could not be verified. Open Local and check this setup. Saved attempts are retained and creation is never replayed automatically.',
      });
    await admit();
    return answer({ state: 'attention', note: error.message });
  }
}

/** What is reported of the site itself; a step's own note takes its place. */
function siteNote(reusedName: string | undefined, isReusedNow: boolean): string {
  const next =
    'establish isolation, import and verify WordPress before marking the workflow ready.';
  if (reusedName === undefined)
    return `The separate blank Local site exists. Preserve the original copy, ${next}`;
  return isReusedNow
    ? `This website’s existing Trellane copy in Local, ${reusedName}, is reused; no other copy was created. Preserve its contents, ${next}`
    : `This website’s Trellane copy in Local, ${reusedName}, is reused. Preserve its contents, ${next}`;
}
