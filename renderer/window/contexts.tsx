import { type Context, createContext, type ReactNode, useContext, useMemo } from 'react';
import type {
  AiSelection,
  ProviderId,
  ProviderStatus,
  SignedInUser,
} from '../../shared/bridge/index.ts';
import type { WorkspaceSnapshot } from '../../shared/cloud/index.ts';
import { service } from '../cloud/index.ts';
import { SaidAbove, SaidOnce } from '../kit/index.ts';
import type { Page, Route } from '../routes/index.ts';
import { useStore } from './use-store.ts';
import type { WindowStore } from './window-store.ts';

// What every screen may need of the window around it. What changes often stands apart: a screen is drawn
// anew only by what it asks for.

export type Workspace = {
  /** Empty while no workspace is selected. */
  orgId: string;
  data: WorkspaceSnapshot;
  /** The snapshot is the selected workspace's. */
  ready: boolean;
};

/** For "hosting-connection" the section is the hosting, and the detail its section. */
export type Navigate = (page: Page, section?: string, detail?: string) => void;
type Navigation = { route: Route; navigate: Navigate };

/** The AI tools of this computer, and the one that the person works with. */
export type Ai = {
  providers: readonly ProviderStatus[];
  /** False until the computer has told of one that works, or of all. */
  isKnown: boolean;
  /** It has not told yet whether the person can work with theirs: nobody is asked to connect it meanwhile. */
  isAwaited: boolean;
  selection: AiSelection | undefined;
  /** What is to run on this computer, if that offers it: a tool that has not said so is asked once more. */
  usable: (wanted: AiSelection | undefined) => Promise<AiSelection | undefined>;
  selectModel: (selection: AiSelection) => void;
  /** Reads the state of one tool, or of all. */
  refreshProvider: (only?: ProviderId) => Promise<void>;
};

const StoreContext = createContext<WindowStore | undefined>(undefined);
const PersonContext = createContext<SignedInUser | undefined>(undefined);
const WorkspaceContext = createContext<Workspace | undefined>(undefined);
/** The workbench has one of its own for what it shows. */
export const NavigationContext = createContext<Navigation | undefined>(undefined);
const AiContext = createContext<Ai | undefined>(undefined);

type WindowContextsProps = {
  store: WindowStore;
  person: SignedInUser;
  workspace: Workspace;
  navigation: Navigation;
  ai: Ai;
  children: ReactNode;
};

export const WindowContexts = (props: WindowContextsProps) => (
  <StoreContext value={props.store}>
    <PersonContext value={props.person}>
      <WorkspaceContext value={props.workspace}>
        <NavigationContext value={props.navigation}>
          <AiContext value={props.ai}>
            <ReadsTogether>{props.children}</ReadsTogether>
          </AiContext>
        </NavigationContext>
      </WorkspaceContext>
    </PersonContext>
  </StoreContext>
);

/** That the service is away is said by the window, and by nothing in it. */
function ReadsTogether({ children }: { children: ReactNode }) {
  const { isAway } = useStore(service);
  const value = useMemo(() => ({ isSaid: isAway, ask: service.doubt }), [isAway]);
  return (
    <SaidAbove value={value}>
      <SaidOnce>{children}</SaidOnce>
    </SaidAbove>
  );
}

function useProvided<Value>(context: Context<Value | undefined>): Value {
  const value = useContext(context);
  if (!value) throw new Error('WindowContexts are required');
  return value;
}

export const useWindowStore = () => useProvided(StoreContext);
export const usePerson = () => useProvided(PersonContext);
export const useWorkspace = () => useProvided(WorkspaceContext);
export const useNavigation = () => useProvided(NavigationContext);
export const useAi = () => useProvided(AiContext);
