/*
 * Shows the current workspace and person at the foot of a menu that switches workspaces, opens
 * pages and passes on two requests to its parent. The workspace id comes from useWorkspace and the
 * list from the window store, and the name is found by matching the two. A choice goes back to the
 * store, and the new name appears when the hooks deliver the changed values.
 */
import { ChevronsUpDown, Mail, Plus, Settings, Users } from 'lucide-react';
import { useId } from 'react';
import {
  Avatar,
  AvatarFallback,
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuLabel,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../kit/index.ts';
import { useT } from '../../language/index.ts';
import {
  useNavigation,
  usePerson,
  useWindowState,
  useWindowStore,
  useWorkspace,
} from '../../window/index.ts';
import { useWorkbench } from '../use-workbench.ts';

/**
 * The menu only reports these two choices; what follows is up to the parent.
 */
type AccountMenuProps = { onNewWorkspace: () => void; onSignOut: () => void };

export function AccountMenu({ onNewWorkspace, onSignOut }: AccountMenuProps) {
  const t = useT();
  const { navigate } = useNavigation();
  const store = useWindowStore();
  const { side } = useWorkbench();
  // The current workspace is listed and can be chosen like the others, so this may be called with
  // the id already in use.
  function choose(workspace: string) {
    // The drawer is open state of the workbench, not of this menu, so it has to be closed
    // explicitly or it would stay over the chosen workspace in a narrow window.
    side.setLeftDrawer(false);
    store.selectWorkspace(workspace);
  }
  // Ties the trigger to the hidden text inside it. The visible names are aria-hidden, so a screen
  // reader hears them through this description, which works although the text is hidden.
  const description = useId();
  const user = usePerson();
  const { orgId } = useWorkspace();
  const workspaces = useWindowState((state) => state.workspaces);
  // Tells a list still loading from one without a match. Until it is true, a missing name is drawn
  // as a no-break space, which keeps the line's height, and the avatar stays blank; afterwards the
  // line asks for a choice.
  const isKnown = useWindowState((state) => state.workspacesLoaded);
  // Undefined while the list is empty or when no id matches. The avatar then takes its letter from
  // a fixed word; spreading the name splits it by code points, so a first character such as an
  // emoji is not cut in half.
  const current = workspaces.find(({ id }) => id === orgId);
  return (
    <DropdownMenu>
      <div className="account">
        <Avatar className="rounded-sm" aria-hidden>
          <AvatarFallback>{isKnown && [...(current?.name || 'Trellane')][0]}</AvatarFallback>
        </Avatar>
        <span aria-hidden className="flex min-w-0 flex-1 flex-col">
          <strong className="truncate font-semibold text-strong">
            {current?.name ?? (isKnown ? t('common.SidebarChooseWorkspace') : '\u00a0')}
          </strong>
          <span className="truncate text-muted text-small">{user.name || user.email}</span>
        </span>
        <ChevronsUpDown />
        {/* It lies over the names: they say where one is, not what the button does. */}
        <DropdownMenuTrigger
          data-ui-action="choose-workspace"
          aria-label={t('common.SidebarChooseWorkspace')}
          aria-describedby={description}
        >
          <span id={description} hidden>
            {current?.name} {user.name || user.email}
          </span>
        </DropdownMenuTrigger>
      </div>
      <DropdownMenuContent side="top" align="start" className="w-60">
        <DropdownMenuLabel className="truncate">{user.email}</DropdownMenuLabel>
        {workspaces.map(({ id, name }) => (
          <DropdownMenuItem key={id} onSelect={() => choose(id)}>
            <span className="flex min-w-0 whitespace-pre">
              <span className="truncate">{name}</span>
              {id === orgId && t('common.SidebarCurrent')}
            </span>
          </DropdownMenuItem>
        ))}
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={onNewWorkspace}>
          <Plus />
          {t('common.SidebarCreateWorkspace')}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => navigate('settings')}>
          <Settings />
          {t('common.SidebarSettings')}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => navigate('team')}>
          <Users />
          {t('common.SidebarManageTeam')}
        </DropdownMenuItem>
        <DropdownMenuItem onSelect={() => navigate('contact')}>
          <Mail />
          {t('common.SidebarContactUs')}
        </DropdownMenuItem>
        <DropdownMenuSeparator />
        <DropdownMenuItem onSelect={onSignOut}>{t('common.SidebarSignOut')}</DropdownMenuItem>
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
