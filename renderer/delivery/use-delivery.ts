import { useEffect, useEffectEvent, useRef } from 'react';
import {
  actionRequests,
  type Delivery,
  type DeliveryMode,
  editsWorkspace,
  localRoute,
  workspaceRequests,
} from '../../shared/cloud/index.ts';
import { asActionsChange, tellChanged, useRemote } from '../cloud/index.ts';
import { useDraft, useWorkspace } from '../window/index.ts';
import { canSetUp, sameDelivery, workflowRoute } from './routes.ts';
import { useDeliverySetup } from './use-delivery-setup.ts';

const DIRECT: Delivery = { mode: 'production', stagingSiteId: null, instructions: '' };

interface Options {
  /** What their AI proposes. */
  suggested?: DeliveryMode | undefined;
  /** Their AI shall propose a route while none is set up. */
  recommends?: boolean;
}

export type WebsiteDelivery = ReturnType<typeof useDelivery>;

/** How changes reach one website, and the route that the person would rather have. */
export function useDelivery(siteId: string, options: Options = {}) {
  const { suggested, recommends = false } = options;
  const { orgId, data } = useWorkspace();
  const { value, error, reload } = useRemote(
    actionRequests.list,
    { org: orgId, query: { only: 'settings', siteId } },
    asActionsChange,
  );
  const isLoaded = value !== undefined;
  const mayManage = editsWorkspace(data) && isLoaded;
  const setting = value?.settings.find(({ site_id }) => site_id === siteId);
  const active = setting?.delivery ?? DIRECT;
  const control = useDeliverySetup(siteId, recommends && mayManage);
  const { view, setup } = control;
  /** Without a revision it counts on whatever the settings are now. */
  const draft = useDraft<{ target?: Delivery; revision?: number | undefined }>(
    `delivery:${orgId}:${siteId}`,
    () => ({}),
  );
  const edit = draft.fields;
  const settleEdit = useEffectEvent(() => {
    // Whoever cancels a change may want to begin it anew with other instructions.
    if (setup?.state === 'canceled' && edit.target) draft.edit({ revision: undefined });
    else draft.discard();
  });

  const wasPending = useRef(false);
  useEffect(() => {
    if (wasPending.current && !control.isPending) {
      settleEdit();
      reload();
      // What reaches visitors without a word may be something else by now.
      tellChanged(workspaceRequests.snapshot, { org: orgId });
    }
    wasPending.current = control.isPending;
  }, [control.isPending, reload, orgId]);

  const suggestion =
    suggested &&
    canSetUp(suggested) &&
    !edit.target &&
    !control.isPending &&
    setup?.state !== 'active'
      ? suggested
      : undefined;
  const picked = edit.target ?? {
    ...active,
    ...(suggestion && { mode: suggestion }),
  };
  const current = setting?.revision ?? 0;
  const isEditing = edit.target !== undefined;
  const isOwn = setup?.owned || !localRoute(active.mode);
  const choose = (change: Partial<Delivery>) =>
    draft.edit({
      target: { ...picked, ...change },
      revision: edit.target ? edit.revision : current,
    });

  return {
    siteId,
    error,
    reload,
    isLoaded,
    mayManage,
    recommends,
    draft,
    control,
    picked,
    suggestion,
    /** What counts now, once any route was set up. */
    active: setting?.delivery_revision ? active : undefined,
    revision: edit.revision ?? current,
    /** Both the settings and the setup have been read; what was known stays known while they can't be. */
    isKnown: isLoaded && view !== undefined,
    route: workflowRoute(setup ?? null, active, picked, isEditing),
    /** Changes take the saved route, and this computer can follow it. */
    isReady:
      isLoaded &&
      setting !== undefined &&
      !isEditing &&
      setup?.state === 'active' &&
      isOwn &&
      sameDelivery(setup.target, active),
    choose,
    chooseStaging: () =>
      choose({
        mode: localRoute(active.mode) && canSetUp('local-first') ? 'local-first' : 'staging',
        stagingSiteId: null,
      }),
    /** The person has read why their choice was refused: the next one counts on the settings as they are then. */
    async acceptCurrent() {
      draft.edit({ revision: undefined });
      await reload();
    },
  };
}
