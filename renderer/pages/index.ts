export { mainNavigation, pageEntry, pageTitle, sidebarPages } from './navigation.ts';
export { PAGES, type Page, type PageEntry } from './table.tsx';
export { whenOpened } from './when-opened.tsx';
