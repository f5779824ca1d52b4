/*
 * Draws a row for each of the sidebar's pages and navigates to that page on a press.
 */
import { useT } from '../../language/index.ts';
import { pageEntry, sidebarPages } from '../../pages/index.ts';
import { useNavigation } from '../../window/index.ts';
import { RowButton } from '../row-button.tsx';

export function NavigationList() {
  const t = useT();
  const { route, navigate } = useNavigation();
  // A page that lies within another marks the row of that outer page; one without an outer page
  // marks its own row, if it has one.
  const current = pageEntry(route.page).within ?? route.page;
  return (
    <nav aria-label={t('common.SidebarMainNavigation')}>
      {sidebarPages.map(({ page: target, label, icon: Icon }) => (
        <RowButton
          key={target}
          icon={<Icon />}
          isCurrent={current === target}
          onClick={() => navigate(target)}
        >
          {t(label)}
        </RowButton>
      ))}
    </nav>
  );
}
