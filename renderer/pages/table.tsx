import {
  BookOpen,
  CalendarClock,
  ListChecks,
  type LucideIcon,
  Plug,
  Server,
  Users,
} from 'lucide-react';
import type { ComponentType } from 'react';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import type { LabelKey } from '../../shared/texts/index.ts';
import { t } from '../language/index.ts';
import { whenOpened } from './when-opened.tsx';

export type PageEntry = {
  title: LabelKey | ((route: { hostingId?: string }, data: WorkspaceSnapshot) => string);
  /** What may stand as the section in its address. */
  section?: readonly string[] | RegExp;
  /** Its line among the pages that the command menu offers. */
  menu?: { place: number; label: LabelKey };
  /** Its line in the sidebar. */
  sidebar?: { place: number; label: LabelKey; icon: LucideIcon };
  /** The page whose line in the sidebar stands for this one. */
  within?: string;
  /** It belongs to a website or hosting; whoever turns to another workspace stands on this page there. */
  elsewhere?: string;
  /** It leads through the setup of a website, with the list of setup chats beside it. */
  isSetup?: boolean;
  /** It may show a conversation inside its own layout. */
  showsChat?: boolean;
  /** It is there for a person without a workspace, too. */
  needsNoWorkspace?: boolean;
  /** What a page alone needs is loaded with it: use `whenOpened`. */
  screen: ComponentType;
};

export const sections = [
  'overview',
  'study',
  'skills',
  'schedules',
  'connections',
  'connectors',
  'repositories',
  'publishing',
  'sharing',
] as const;
export const hostingSections = ['connection', 'manual'] as const;
/** A service connector's own page. */
export const connectorPage = /^[a-z][a-z-]{1,39}$/;
const recordId = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/i;

const getStarted = whenOpened(async () => (await import('../get-started/index.tsx')).GetStarted);
const actions = whenOpened(async () => (await import('../actions/index.tsx')).Actions);
const websiteAgents = whenOpened(
  async () => (await import('../website-agents/index.tsx')).WebsiteAgents,
);
const schedules = whenOpened(async () => (await import('../schedules/index.tsx')).Schedules);

/** Every page of the window, by its name in the address. Its screen finds what it needs by the window's hooks. */
export const PAGES = {
  /** The workbench's own panes; it has no screen beside them. */
  chat: {
    title: 'common.navigationWorkspace',
    menu: { place: 2, label: 'common.navigationWorkspace' },
    screen: () => null,
  },
  websites: {
    title: 'common.WorkbenchGetStarted',
    isSetup: true,
    showsChat: true,
    screen: getStarted,
  },
  'get-started': {
    title: 'common.WorkbenchGetStarted',
    isSetup: true,
    showsChat: true,
    screen: getStarted,
  },
  hostings: {
    title: 'common.navigationHostings',
    menu: { place: 4, label: 'common.navigationHostings' },
    sidebar: { place: 1, label: 'common.SidebarHostings', icon: Server },
    screen: whenOpened(async () => (await import('../hostings/index.tsx')).Hostings),
  },
  connectors: {
    title: 'common.navigationConnectors',
    section: connectorPage,
    menu: { place: 3, label: 'common.navigationConnectors' },
    sidebar: { place: 2, label: 'common.SidebarConnectors', icon: Plug },
    screen: whenOpened(async () => (await import('../connectors/index.tsx')).Connectors),
  },
  'hosting-connection': {
    title: ({ hostingId }, { hosting }) =>
      hosting.find(({ id }) => id === hostingId)?.name ?? t('common.AppHostingConnection'),
    section: hostingSections,
    within: 'hostings',
    elsewhere: 'hostings',
    showsChat: true,
    screen: whenOpened(async () => (await import('../hostings/index.tsx')).HostingPage),
  },
  library: {
    title: 'common.AppSkills',
    section: recordId,
    menu: { place: 5, label: 'common.navigationSkillLibrary' },
    sidebar: { place: 3, label: 'common.SidebarSkills', icon: BookOpen },
    screen: whenOpened(async () => (await import('../skills/index.tsx')).SkillLibrary),
  },
  agents: {
    title: 'common.AppAgents',
    sidebar: { place: 4, label: 'common.SidebarAgents', icon: CalendarClock },
    screen: websiteAgents,
  },
  'site-agents': { title: 'common.AppAgents', elsewhere: 'agents', screen: websiteAgents },
  'auto-run': { title: 'common.AppAutoRun', screen: actions },
  'site-auto-run': { title: 'common.AppAutoRun', elsewhere: 'auto-run', screen: actions },
  schedules: {
    title: 'common.navigationSchedules',
    menu: { place: 6, label: 'common.navigationSchedules' },
    sidebar: { place: 5, label: 'common.navigationSchedules', icon: CalendarClock },
    screen: schedules,
  },
  'site-schedules': {
    title: 'common.navigationSchedules',
    elsewhere: 'schedules',
    screen: schedules,
  },
  actions: {
    title: 'common.navigationActions',
    section: recordId,
    menu: { place: 7, label: 'common.navigationActions' },
    sidebar: { place: 6, label: 'common.SidebarActions', icon: ListChecks },
    screen: actions,
  },
  'site-actions': {
    title: 'common.WorkbenchWebsiteActions',
    section: recordId,
    elsewhere: 'actions',
    screen: actions,
  },
  'website-settings': {
    title: 'common.WorkbenchWebsiteSettings',
    section: sections,
    elsewhere: 'chat',
    showsChat: true,
    screen: whenOpened(async () => (await import('../website-settings/index.tsx')).WebsiteSettings),
  },
  team: {
    title: 'common.navigationTeam',
    menu: { place: 8, label: 'common.navigationTeam' },
    sidebar: { place: 7, label: 'common.SidebarTeam', icon: Users },
    screen: whenOpened(async () => (await import('../team/index.tsx')).Team),
  },
  settings: {
    title: 'common.WorkbenchSettings',
    screen: whenOpened(async () => (await import('../settings/index.tsx')).AccountSettings),
  },
  contact: {
    title: 'common.navigationContactUs',
    menu: { place: 1, label: 'common.navigationContactUs' },
    needsNoWorkspace: true,
    screen: whenOpened(async () => (await import('../support/index.tsx')).Contact),
  },
} satisfies Record<string, PageEntry>;

export type Page = keyof typeof PAGES;
