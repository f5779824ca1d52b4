import type { WorkflowSetupView } from '../../shared/bridge/index.ts';
import {
  type Delivery,
  type DeliveryMode,
  isPending,
  localRoute,
  type Website,
} from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { thisComputer } from '../this-computer/index.ts';

/** The routes that a person chooses from, each with the stages that an Action passes through. */
const WORKFLOW_ROUTES: readonly { mode: DeliveryMode; label: LabelKey; stages: string }[] = [
  {
    mode: 'production',
    label: 'actions.DeliverySettingsDirectToProduction',
    stages: 'Approve → Queued → Implement and QA → Review on production → Complete',
  },
  {
    mode: 'staging',
    label: 'actions.DeliverySettingsStagingThenProduction',
    stages:
      'Approve → Queued → Implement and QA on staging → Review on staging → Publish → Production QA → Review on production → Complete',
  },
  {
    mode: 'local-production',
    label: 'actions.DeliverySettingsLocalFirstThenProduction',
    stages:
      'Approve → Queued → Prepare locally → Publish → Production QA → Review on production → Complete',
  },
  {
    mode: 'local-first',
    label: 'actions.DeliverySettingsLocalFirstThenStagingAndProduction',
    stages:
      'Approve → Queued → Prepare locally → Staging QA → Review on staging → Publish → Production QA → Review on production → Complete',
  },
];

/** A local route needs a copy of the website on this computer. */
export const canSetUp = (mode: DeliveryMode) => thisComputer().keepsCopies || !localRoute(mode);

/** Another computer may have set up the one that is in force. */
export const offeredRoutes = (inForce: DeliveryMode | undefined) =>
  WORKFLOW_ROUTES.filter(({ mode }) => canSetUp(mode) || mode === inForce);

export const routeLabel = (mode: DeliveryMode): LabelKey =>
  WORKFLOW_ROUTES.find((route) => route.mode === mode)?.label ??
  'actions.DeliverySettingsDirectToProduction';

/** The route that a person sees for a website, and how far it has got. */
export type WorkflowRoute = Pick<Delivery, 'mode' | 'stagingSiteId'> & {
  /** The person has committed to it: it is being set up, or counts. */
  selected: boolean;
  /** Changes take it. */
  prepared: boolean;
};

export const sameDelivery = (one: Delivery, other: Delivery) =>
  one.mode === other.mode &&
  one.stagingSiteId === other.stagingSiteId &&
  one.instructions === other.instructions;

/** A setup that is under way goes before what the person looks at meanwhile. */
export function workflowRoute(
  setup: WorkflowSetupView['setup'],
  active: Delivery,
  picked: Delivery,
  isEditing: boolean,
): WorkflowRoute {
  if (setup && isPending(setup)) return routeTo(setup.target, { selected: true, prepared: false });
  const isPrepared = !isEditing && setup?.state === 'active' && sameDelivery(setup.target, active);
  return isPrepared
    ? routeTo(active, { selected: true, prepared: true })
    : routeTo(picked, { selected: false, prepared: false });
}

const routeTo = (
  { mode, stagingSiteId }: Delivery,
  reached: Pick<WorkflowRoute, 'selected' | 'prepared'>,
) => ({ mode, stagingSiteId, ...reached });

/** The one that names this website as its production, else the one that its route names. */
export function stagingWebsite(
  sites: readonly Website[],
  siteId: string,
  routeStagingId: string | null | undefined,
): Website | undefined {
  const attached = sites.filter(({ staging_detached_at }) => !staging_detached_at);
  return (
    attached.find(({ trellane_site_id }) => trellane_site_id === siteId) ??
    attached.find(
      ({ id, trellane_site_id }) => id === routeStagingId && id !== siteId && !trellane_site_id,
    )
  );
}
