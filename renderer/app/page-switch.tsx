import type { ComponentProps } from 'react';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { Button } from '../kit/index.ts';
import { errorText, t, useT } from '../language/index.ts';
import { NotBuilt } from '../not-built.tsx';
import type { Page, Route } from '../routes/index.ts';
import { AccountSettings } from '../settings/index.tsx';

type PageSwitchProps = {
  route: Route;
  /** The selected workspace's snapshot is there. */
  ready: boolean;
  error: string;
  onRetry: () => void;
  settings: ComponentProps<typeof AccountSettings>;
};

/** Every page but the conversations, by the route. */
export function PageSwitch({ route, ready, error, onRetry, settings }: PageSwitchProps) {
  const text = useT();
  if (route.page === 'contact') return <NotBuilt screen="The support form" />;
  if (!ready)
    return (
      <div
        role="status"
        className="flex h-full flex-col items-center justify-center gap-3 text-muted"
      >
        {error ? errorText(error) : text('common.AppOpeningWorkspace')}
        {error && (
          <Button variant="outline" onClick={onRetry}>
            {text('common.AppTryAgain')}
          </Button>
        )}
      </div>
    );
  if (route.page === 'settings') return <AccountSettings {...settings} />;
  return <NotBuilt screen={screens[route.page]} />;
}

const screens: Record<Page, string> = {
  chat: 'The conversation',
  contact: 'The support form',
  websites: 'Get started',
  'get-started': 'Get started',
  connectors: 'The list of connectors',
  'hosting-connection': 'The hosting’s page',
  'website-settings': 'The website’s settings page',
  actions: 'The list of Actions',
  'site-actions': 'The list of Actions',
  agents: 'The list of agents',
  'site-agents': 'The list of agents',
  'auto-run': 'Auto-run',
  'site-auto-run': 'Auto-run',
  schedules: 'The list of schedules',
  'site-schedules': 'The list of schedules',
  hostings: 'The list of hostings',
  library: 'The skills library',
  team: 'The team’s page',
  settings: 'The settings page',
};

/** The page's title where the workbench has none of its own for it. */
export function pageTitle({ page, hostingId }: Route, data: WorkspaceSnapshot): string | undefined {
  switch (page) {
    case 'hosting-connection':
      return (
        data.hosting.find(({ id }) => id === hostingId)?.name ?? t('common.AppHostingConnection')
      );
    case 'schedules':
    case 'site-schedules':
      return t('common.navigationSchedules');
    case 'agents':
    case 'site-agents':
      return t('common.AppAgents');
    case 'auto-run':
    case 'site-auto-run':
      return t('common.AppAutoRun');
    case 'library':
      return t('common.AppSkills');
  }
}
