import { createContext, useContext } from 'react';

/** What a page can do with the workbench around it. */
type SelectedWebsite = {
  selectedSiteId: string | undefined;
  selectWebsite: (siteId: string) => void;
  /** Opens the conversation that leads through a website's first steps. */
  openWebsiteChat: (siteId: string) => Promise<void>;
};

export const SelectedWebsiteContext = createContext<SelectedWebsite | undefined>(undefined);

export function useSelectedWebsite() {
  const value = useContext(SelectedWebsiteContext);
  if (!value) throw new Error('Only a page of the workbench has a selected website');
  return value;
}

/** Shows a conversation inside an element of the setup page until the returned function is called. */
export type AttachOnboardingChat = (chatId: string, target: HTMLElement) => () => void;

/** Only on pages that may show a conversation inside their own layout. */
export const OnboardingChatContext = createContext<AttachOnboardingChat | undefined>(undefined);

/** Where the Get started pages draw their list of setup chats, and how they bring it into view. */
export type SetupPanel = {
  target: HTMLElement | null;
  /** It has no room for a conversation until somebody asks for one. */
  isBrief: boolean;
  reveal: (isAskedFor: boolean) => void;
  /** Only where a conversation there takes room from the page. */
  fold: (() => void) | undefined;
};

/** Only on the Get started pages. */
export const SetupPanelContext = createContext<SetupPanel | undefined>(undefined);
