import type { LabelKey } from '../../shared/texts/index.ts';
import { t } from '../language/index.ts';
import type { Page } from '../routes/index.ts';

const entries: readonly { page: Page; label: LabelKey }[] = [
  { page: 'contact', label: 'common.navigationContactUs' },
  { page: 'chat', label: 'common.navigationWorkspace' },
  { page: 'connectors', label: 'common.navigationConnectors' },
  { page: 'hostings', label: 'common.navigationHostings' },
  { page: 'library', label: 'common.navigationSkillLibrary' },
  { page: 'schedules', label: 'common.navigationSchedules' },
  { page: 'actions', label: 'common.navigationActions' },
  { page: 'team', label: 'common.navigationTeam' },
];

/** The pages as the command menu offers them and as page titles name them; the sidebar has its own list. */
export const mainNavigation = () => entries.map(({ page, label }) => ({ page, title: t(label) }));

export const isOnboarding = (page: Page) => page === 'websites' || page === 'get-started';

/** Pages that may show a conversation inside their own layout. */
export const isSetupSurface = (page: Page) =>
  isOnboarding(page) || page === 'website-settings' || page === 'hosting-connection';
