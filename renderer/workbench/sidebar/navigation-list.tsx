import { useT } from '../../language/index.ts';
import { type Page, pageEntry, sidebarPages } from '../../pages/index.ts';
import { RowButton } from '../row-button.tsx';

type NavigationListProps = { page: Page; onNavigate: (page: Page) => void };

export function NavigationList({ page, onNavigate }: NavigationListProps) {
  const t = useT();
  const current = pageEntry(page).within ?? page;
  return (
    <nav aria-label={t('common.SidebarMainNavigation')}>
      {sidebarPages.map(({ page: target, label, icon: Icon }) => (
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
