/*
 * Turns a piece of waiting work into calls on the setup, clone or study service, and turns their
 * differing answers into one set of standings. The caller asks for the standing first and begins
 * work it has not begun before only on "not begun" or "open". The workflow kinds read their
 * standing from the website's setup, while clones and studies work it out from their own status.
 * Nothing is remembered here between calls, so a standing is as fresh as the services' answers.
 */
import { type DeliverySetup, isPending, studyRequests } from '../../../shared/cloud/index.ts';
import type { AiSelection } from '../../../shared/runs/index.ts';
import type { Session } from '../../account/session/index.ts';
import type { WorkStanding } from '../../ai/agent-tools/index.ts';
import { SafeToolError } from '../../base/errors/index.ts';
import { ask } from '../../cloud/call/index.ts';
import type { WebsiteClones } from '../clones/index.ts';
import type { WorkflowSetups } from '../delivery/index.ts';
import type { WebsiteStudies } from '../study/index.ts';
import type { AnyWork, WorkOf } from './record.ts';

export interface Website {
  orgId: string;
  siteId: string;
}

export interface Road<Kind extends AnyWork['kind']> {
  /** Refuses what could not begin, so that nothing waits for it. */
  stands(website: Website, work: WorkOf<Kind>, person: Session): Promise<WorkStanding>;
  /** Answers its conversation, or nothing while the website isn't free for it. */
  begin(
    website: Website,
    work: WorkOf<Kind>,
    selection: AiSelection,
  ): Promise<{ chatId: string | null } | undefined>;
}

export interface RoadOptions {
  setups: Pick<WorkflowSetups, 'handle' | 'admitStart' | 'goOnHeldUp'>;
  clones: Pick<WebsiteClones, 'handle'>;
  studies: Pick<WebsiteStudies, 'start' | 'status'>;
}

/** By which service each kind of work is begun, and who knows how it stands. */
export function roadsOf({ setups, clones, studies }: RoadOptions): {
  [Kind in AnyWork['kind']]: Road<Kind>;
} {
  async function ofSetup(website: Website, { operationId }: { operationId: string }) {
    const { setup, running } = await setups.handle({ action: 'status', ...website });
    return { setup, standing: standingOf(setup, operationId, running) };
  }
  return {
    'workflow-start': {
      async stands(website, work) {
        const { setup, standing } = await ofSetup(website, work);
        // Runs before the work is put on the list, so a throw here keeps it from being saved.
        if (standing === 'not begun') setups.admitStart(work, setup);
        return standing;
      },
      async begin(website, { kind: _, ...work }, selection) {
        const { setup } = await setups.handle({ action: 'start', ...website, ...work, selection });
        // A null chatId doesn't mean waiting: the caller takes an answer without a conversation as
        // done, and only undefined makes it pause and try again.
        return { chatId: setup?.chatId ?? null };
      },
    },
    'workflow-resume': {
      async stands(website, work) {
        const { standing } = await ofSetup(website, work);
        return standing;
      },
      async begin(website, { operationId }, selection) {
        const asked = { action: 'resume', ...website, operationId, selection } as const;
        const { setup } = await setups.handle(asked);
        return { chatId: setup?.chatId ?? null };
      },
    },
    'workflow-held-up': {
      async stands(website, work) {
        const { standing } = await ofSetup(website, work);
        return standing;
      },
      begin: (website, work, selection) => setups.goOnHeldUp({ ...website, ...work, selection }),
    },
    clone: {
      async stands(website) {
        const view = await clones.handle({ action: 'status', fresh: true, ...website });
        if (view.ready) return 'done';
        if (view.running || view.state === 'verifying') return 'at work';
        if (view.operationId) return 'open';
        // Reached only when no operation exists. While work is being added this refuses it; on a
        // later look it is logged and the work stays listed.
        if (view.problem) throw new SafeToolError(view.problem.message);
        return 'not begun';
      },
      async begin(website, { resume }, selection) {
        const action = resume ? 'resume' : 'start';
        const { chatId, state } = await clones.handle({ action, ...website, selection });
        // Undefined makes the caller pause for 5 seconds, then 10, 20, 40 and at most 60, without
        // counting towards a refusal.
        return state === 'waiting' ? undefined : { chatId };
      },
    },
    study: {
      async stands({ orgId, siteId }, _work, { api }) {
        const known = await studies.status({ orgId, siteId });
        // Checked before coverage, so a study still replying is at work even if its coverage is
        // already complete.
        if (known?.running) return 'at work';
        const { coverage } = await ask(api, studyRequests.progress, { org: orgId, site: siteId });
        if (coverage?.phase === 'complete') return 'done';
        return known ? 'open' : 'not begun';
      },
      async begin(website, { resume }, selection) {
        // With update true the task text would ignore resume and ask for a documentation update
        // instead.
        const study = { ...website, selection, resume, update: false };
        const { chatId, running } = await studies.start(study);
        return running ? { chatId } : undefined;
      },
    },
  };
}

/** What is left of a piece of work that was cut off. */
export function goingOn(work: AnyWork): AnyWork {
  switch (work.kind) {
    case 'workflow-start':
      // Keeps the operationId, by which the standing is found again, and drops the other fields of
      // the start.
      return { kind: 'workflow-resume', operationId: work.operationId };
    case 'clone':
    case 'study':
      return { ...work, resume: true };
    default:
      return work;
  }
}

function standingOf(setup: DeliverySetup | null, id: string, isAnswering: boolean): WorkStanding {
  // Another operation's setup counts as none: if A is active and B is asked for, B is "not begun".
  // The caller drops work from its list that had begun and now stands so.
  if (setup?.id !== id) return 'not begun';
  if (setup.state === 'active') return 'done';
  if (!isPending(setup)) return 'over';
  return isAnswering ? 'at work' : 'open';
}
