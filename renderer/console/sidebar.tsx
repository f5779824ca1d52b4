/*
 * Draws the console's navigation: the choice of workspace, links to the pages, and the person's
 * email with the way out. The entry list and the members-only list are shared with the frame,
 * which takes its titles from the first, and with the page switch, which refuses access by the
 * second. Links carry the current workspace in their address, while choosing another workspace and
 * signing out are handed to the parent.
 */
import {
  BookOpen,
  CalendarClock,
  Download,
  Globe,
  LayoutDashboard,
  type LucideIcon,
  Mail,
  Plug,
  Server,
  Settings,
  Users,
} from 'lucide-react';
import type { LabelKey } from '../../shared/texts/index.ts';
import { Button, SelectField } from '../kit/index.ts';
import { useT } from '../language/index.ts';
import logo from '../logo.svg';
import { appDownload } from '../this-computer/index.ts';
import { usePerson, useStore, useWindowStore } from '../window/index.ts';
import { type Section, sectionAddress } from './address.ts';

/**
 * The order here is the order on screen. `contact` is left out because it stands in the footer,
 * and the frame relies on that absence for its title.
 */
export const NAVIGATION: readonly { section: Section; label: LabelKey; icon: LucideIcon }[] = [
  { section: 'account', label: 'settings.AccountHomeOverview', icon: LayoutDashboard },
  { section: 'websites', label: 'settings.AccountHomeWebsites', icon: Globe },
  { section: 'hostings', label: 'settings.AccountHomeHosting', icon: Server },
  { section: 'connectors', label: 'settings.AccountHomeConnectors', icon: Plug },
  { section: 'team', label: 'settings.AccountHomeTeam', icon: Users },
  { section: 'library', label: 'settings.AccountHomeSkills', icon: BookOpen },
  { section: 'schedules', label: 'settings.AccountHomeSchedules', icon: CalendarClock },
  { section: 'settings', label: 'settings.AccountHomeSettings', icon: Settings },
];
/** What concerns the whole workspace, not the websites that somebody was given. */
export const MEMBERS_ONLY: readonly Section[] = ['team', 'hostings', 'hosting-connection'];

type SidebarProps = {
  /** The entry that stands for what is shown. */
  active: Section;
  /**
   * Gets the id of the chosen workspace. The parent has to change both address and store, as
   * nothing is changed here.
   */
  onWorkspace: (orgId: string) => void;
  onSignOut: () => void;
};

/** The workspace, its pages, and the person. */
export function Sidebar({ active, onWorkspace, onSignOut }: SidebarProps) {
  const t = useT();
  const { email } = usePerson();
  const { workspaces, workspacesLoaded, orgId, data } = useStore(useWindowStore());
  // For somebody with shared access, Team and Hosting drop out and six of the eight entries
  // remain. `hosting-connection` has no entry to drop; it is in the list for the check made when a
  // page is opened.
  const entries = NAVIGATION.filter(
    ({ section }) => !data.shared || !MEMBERS_ONLY.includes(section),
  );
  // The selector needs at least one workspace. Until then a line of text tells an unfinished list
  // from an empty one.
  return (
    <div className="flex h-full flex-col gap-4 overflow-auto p-4">
      <a href={sectionAddress('account', orgId)} className="flex items-center gap-2">
        <img src={logo} alt="" className="size-6" />
        <span className="text-muted">
          <strong className="font-semibold text-large text-strong">Trellane </strong>
          {t('settings.AccountHomeByBrightfen')}
        </span>
      </a>
      {workspaces.length ? (
        <SelectField
          label={t('settings.AccountHomeWorkspace')}
          name="account-workspace"
          value={orgId}
          options={workspaces.map(({ id, name, shared }) => ({
            value: id,
            label: name + (shared ? t('settings.AccountHomeShared') : ''),
          }))}
          onValueChange={onWorkspace}
        />
      ) : (
        <p className="text-muted">
          {t(
            workspacesLoaded
              ? 'settings.AccountHomeNoWorkspaceYet'
              : 'settings.AccountHomeLoadingWorkspaces',
          )}
        </p>
      )}
      <nav
        aria-label={t('settings.AccountHomeAccountNavigation')}
        className="mb-auto flex flex-col gap-1"
      >
        {entries.map((entry) => (
          <NavigationLink key={entry.section} {...entry} isActive={entry.section === active} />
        ))}
      </nav>
      <footer className="flex flex-col gap-1">
        <NavigationLink
          section="contact"
          label="settings.AccountHomeContactUs"
          icon={Mail}
          isActive={active === 'contact'}
        />
        <a href={appDownload()} className="console-link">
          <Download />
          {t('settings.AccountHomeDownloadForMac')}
        </a>
        <p className="mt-2 truncate text-muted text-small" title={email}>
          {email}
        </p>
        <Button variant="outline" onClick={onSignOut}>
          {t('settings.AccountHomeSignOut')}
        </Button>
      </footer>
    </div>
  );
}

/**
 * Taken from the entries themselves, so that one can be spread into the link, and a field added to
 * them reaches it as well.
 */
type NavigationLinkProps = (typeof NAVIGATION)[number] & { isActive: boolean };

/**
 * A plain link rather than a handler: the browser loads the page, and opening it in a new tab
 * works as usual.
 */
function NavigationLink({ section, label, icon: Icon, isActive }: NavigationLinkProps) {
  const t = useT();
  // While no workspace is chosen the id is empty and left out of the address, so Team leads to
  // `/team`.
  const { orgId } = useStore(useWindowStore());
  // `aria-current` tells screen readers which entry is open. On the settings of one website it
  // marks Websites, since the parent passes the entry that the page belongs to.
  return (
    <a
      href={sectionAddress(section, orgId)}
      aria-current={isActive ? 'page' : undefined}
      className="console-link"
    >
      <Icon />
      {t(label)}
    </a>
  );
}
