/*
 * Reads the setup status of one website's route from the desktop bridge every two seconds and
 * sends what a person decides about it through the same channel. Each answer passes through ask,
 * which replaces the view, so polling and actions share one state and one numbering of requests.
 * Actions run inside operate, which supplies isBusy and failure; polling reports its trouble
 * separately in unread. Without window.trellane nothing is asked and the view stays undefined.
 */
import { useEffect, useRef, useState } from 'react';
import type { WorkflowSetupRequest, WorkflowSetupView } from '../../shared/bridge/index.ts';
import { type Delivery, type DeliverySetup, isPending } from '../../shared/cloud/index.ts';
import { isSaidAbove } from '../cloud/index.ts';
import { useAi, useLoad, useOperation, useWindowStore, useWorkspace } from '../window/index.ts';

const ASK_EVERY = 2000;

/** The setup of a website's route as the app on this computer knows it, and what a person does about it. */
export function useDeliverySetup(siteId: string, recommends: boolean) {
  const { orgId } = useWorkspace();
  const { selection } = useAi();
  const store = useWindowStore();
  const { isBusy, failure, setFailure, operate } = useOperation();
  const [view, setView] = useState<WorkflowSetupView>();
  const [unread, setUnread] = useState('');
  // A ref and not state, as concurrent calls must see the newest numbers at once, without a
  // render.
  const requests = useRef({ sent: 0, shown: 0 });
  const bridge = window.trellane;
  const place = { orgId, siteId };

  /** An answer that was overtaken by a later one is dropped. */
  async function ask(request: WorkflowSetupRequest) {
    if (!bridge) return;
    const number = ++requests.current.sent;
    const next = await bridge.workflowSetup(request);
    // If requests 1 and 2 are under way and 2 answers first, shown becomes 2 and the late answer 1
    // is dropped. If they answer in order, both are shown.
    if (number < requests.current.shown) return;
    requests.current.shown = number;
    setView(next);
  }

  useLoad(async (isWanted) => {
    while (bridge && isWanted()) {
      // A failure is turned into its text so that one bad answer doesn't end the loop; an empty
      // text stands for success.
      const problem = await ask({ action: 'status', ...place }).then(() => '', messageOf);
      const isQuiet = problem !== '' && (await isSaidAbove());
      if (isWanted()) setUnread(isQuiet ? '' : problem);
      await new Promise((resolve) => setTimeout(resolve, ASK_EVERY));
    }
  }, `${orgId} ${siteId}`);

  const setup = view?.setup ?? undefined;
  // The chat of a setup goes before that of a recommendation, which counts only while
  // recommendations are wanted.
  const chatId = setup?.chatId ?? (recommends ? view?.recommendation?.chatId : undefined);
  useEffect(() => {
    // It can be shown once the workspace lists it.
    if (chatId) store.refresh();
  }, [chatId, store]);

  const wantsRecommendation =
    recommends && view && !view.recommendation && (!setup || setup.state === 'canceled');
  const hasAsked = useRef(false);
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked once, with the AI chosen then
  useEffect(() => {
    if (!wantsRecommendation || !selection || hasAsked.current) return;
    // Set before the request goes out, so a later change of selection can't ask a second time,
    // even after a failure.
    hasAsked.current = true;
    ask({ action: 'recommend', ...place, selection }).catch((reason) =>
      setFailure(messageOf(reason)),
    );
  }, [wantsRecommendation, selection]);

  return {
    view,
    setup,
    isPending: setup !== undefined && isPending(setup),
    /** What its agent has found missing, where it has ended without the route. */
    missing: setup?.state === 'attention' ? missingIn(setup) : [],
    isBusy,
    failure: failure || unread,
    forgetFailure: () => setFailure(''),
    isAvailable: bridge !== undefined,
    /** Answers whether it has begun. */
    async start(change: { operationId: string; revision: number; target: Delivery }) {
      let hasBegun = false;
      const chatId = view?.recommendation?.chatId;
      await operate(async () => {
        if (!selection) return;
        const request = { action: 'start', ...place, ...change, selection } as const;
        await ask({ ...request, ...(chatId && { chatId }) });
        // Reached only when ask has returned, so a missing selection or a failed request leaves
        // the answer at false.
        hasBegun = true;
      });
      return hasBegun;
    },
    resume: () =>
      operate(async () => {
        if (setup && selection)
          await ask({ action: 'resume', ...place, operationId: setup.id, selection });
      }),
    cancel: () =>
      operate(async () => {
        if (!setup) return;
        // The revision goes along as it was last shown, and so names the state that the person
        // decided on.
        const { id: operationId, revision } = setup;
        await ask({ action: 'cancel', ...place, operationId, revision });
      }),
  };
}

/**
 * Several criteria may share one observation; the Set lists it once, in the order of first
 * appearance.
 */
const missingIn = ({ assessment }: DeliverySetup): readonly string[] =>
  assessment && assessment.outcome !== 'ready'
    ? [
        ...new Set(
          assessment.criteria
            .filter(({ status }) => status === 'fail' || status === 'unknown')
            .map(({ observation }) => observation),
        ),
      ]
    : [];

const messageOf = (reason: unknown) => (reason instanceof Error ? reason.message : String(reason));
