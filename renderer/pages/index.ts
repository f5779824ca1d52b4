export { mainNavigation, pageEntry, pageTitle, sidebarPages } from './navigation.ts';
export { connectorPage, hostingSections, PAGES, type Page, sections } from './table.tsx';
export { whenOpened } from './when-opened.tsx';
