import {
  BookOpen,
  CalendarClock,
  ListChecks,
  type LucideIcon,
  Plug,
  Server,
  Users,
} from 'lucide-react';
import type { LabelKey } from '../../../shared/texts/index.ts';
import { useT } from '../../language/index.ts';
import type { Page } from '../../routes/index.ts';
import { RowButton } from '../row-button.tsx';

const entries: readonly { page: Page; label: LabelKey; icon: LucideIcon }[] = [
  { page: 'hostings', label: 'common.SidebarHostings', icon: Server },
  { page: 'connectors', label: 'common.SidebarConnectors', icon: Plug },
  { page: 'library', label: 'common.SidebarSkills', icon: BookOpen },
  { page: 'agents', label: 'common.SidebarAgents', icon: CalendarClock },
  { page: 'schedules', label: 'common.navigationSchedules', icon: CalendarClock },
  { page: 'actions', label: 'common.SidebarActions', icon: ListChecks },
  { page: 'team', label: 'common.SidebarTeam', icon: Users },
];

type NavigationListProps = { page: Page; onNavigate: (page: Page) => void };

export function NavigationList({ page, onNavigate }: NavigationListProps) {
  const t = useT();
  const current = page === 'hosting-connection' ? 'hostings' : page;
  return (
    <nav aria-label={t('common.SidebarMainNavigation')}>
      {entries.map(({ page: target, label, icon: Icon }) => (
        <RowButton
          key={target}
          icon={<Icon />}
          isCurrent={current === target}
          onClick={() => onNavigate(target)}
        >
          {t(label)}
        </RowButton>
      ))}
    </nav>
  );
}
