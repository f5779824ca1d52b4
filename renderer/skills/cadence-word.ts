import { t, uiLabel } from '../language/index.ts';

/** How often a skill runs by itself. */
export const cadenceWord = (cadence: string) =>
  cadence === 'custom' ? t('actions.ScheduledAgents46') : uiLabel(cadence);
