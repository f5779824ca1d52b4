import type { HostingConnectorState } from '../../shared/bridge/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { connectionActive } from './runs.tsx';

export interface Step {
  label: LabelKey;
  status: 'done' | 'failed' | 'waiting' | 'running' | 'pending';
  count?: { done: number; total: number } | undefined;
}

/** Whose guided connection the card shows. */
export type ConnectorProvider = 'siteground' | 'godaddy' | 'cloudways';

export const siteGroundSteps = [
  'connections.stepSignInSiteGround',
  'connections.stepDiscoverWebsites',
  'connections.stepCheckCollaborations',
  'connections.stepSaveInventory',
  'connections.stepChooseServer',
  'connections.stepInstallKey',
  'connections.stepTestServer',
] as const satisfies LabelKey[];
export const cloudwaysSteps = [
  'connections.stepCloudwaysAuthorization',
  'connections.stepWordPressApplication',
  'connections.stepSshWordPress',
] as const satisfies LabelKey[];
const goDaddySteps = [
  'connections.stepSignInGoDaddy',
  'connections.stepFindWebsite',
  'connections.stepSecureAccess',
  'connections.stepVerifyWordPress',
] as const satisfies LabelKey[];
const websiteSteps = [
  'connections.stepSavedAccess',
  'connections.stepVerifyWordPress',
] as const satisfies LabelKey[];

const LABELS: Record<ConnectorProvider, readonly LabelKey[]> = {
  siteground: siteGroundSteps,
  godaddy: goDaddySteps,
  cloudways: cloudwaysSteps,
};
/** Without a website there is no server to choose. */
const STEPS_OF_DISCOVERY = 4;

/** The steps of a run, as far as it has come. */
export function runProgress(
  state: HostingConnectorState,
  provider: ConnectorProvider,
  websites: number,
): Step[] {
  const labels = state.purpose === 'website' ? websiteSteps : LABELS[provider];
  const isAlone = provider === 'siteground' && state.status === 'complete' && !websites;
  return labels.slice(0, isAlone ? STEPS_OF_DISCOVERY : undefined).map((label, index) => {
    if (state.completed.includes(index)) return { label, status: 'done' };
    const isCurrent = state.step === index && !state.browserWaiting;
    return { label, status: isCurrent ? currentStatus(state) : 'pending' };
  });
}

function currentStatus(state: HostingConnectorState): Step['status'] {
  if (state.status === 'failed' || state.status === 'stopped') return 'failed';
  if (!connectionActive(state)) return 'pending';
  return state.choices?.length ? 'waiting' : 'running';
}
