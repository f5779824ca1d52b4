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

interface EditedRoute extends Delivery {
  /** Of the settings over which it lies. */
  revision: number;
  /** Of the AI's proposals, the one that the person did not take. */
  declined: DeliveryMode | null;
}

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
  /** What the person has changed lies over the settings of the moment, which are not known before they were read. */
  const draft = useDraft<EditedRoute>(
    `${isLoaded ? 'route' : 'unread route'}:${orgId}:${siteId}`,
    () => ({ ...active, revision: setting?.revision ?? 0, declined: null }),
  );
  const { revision, declined, ...edited } = draft.fields;
  const isEditing = isLoaded && !sameDelivery(edited, active);
  const settleEdit = useEffectEvent(() => {
    const { state, target } = setup ?? {};
    // Whoever cancels a change may want to begin it anew with other instructions, and a colleague’s change is another one.
    const isDone = target?.mode === edited.mode && target.instructions === edited.instructions;
    if (state === 'active' && isDone) draft.discard();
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
    declined !== suggested &&
    !isEditing &&
    !control.isPending &&
    setup?.state !== 'active'
      ? suggested
      : undefined;
  const picked: Delivery = { ...edited, ...(suggestion && { mode: suggestion }) };
  const isOwn = setup?.owned || !localRoute(active.mode);
  const choose = (change: Partial<Delivery>) =>
    draft.edit({
      mode: picked.mode,
      // Whoever looks at another route and comes back finds the staging website of the one in force.
      ...(change.mode && { stagingSiteId: active.stagingSiteId }),
      ...change,
      ...(suggested && { declined: suggested }),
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
    revision: isEditing ? revision : (setting?.revision ?? 0),
    /** They would change the route that counts. */
    isEditing,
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
  };
}
