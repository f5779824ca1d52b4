import { createContext } from 'react';

/** Shows a conversation inside an element of the setup page until the returned function is called. */
export type AttachOnboardingChat = (chatId: string, target: HTMLElement) => () => void;

/** Only on pages that may show a conversation inside their own layout. */
export const OnboardingChatContext = createContext<AttachOnboardingChat | undefined>(undefined);

/** Where the Get started pages draw their list of setup chats, and how they bring it into view. */
export type SetupPanel = { target: HTMLElement | null; reveal: () => void };

/** Only on the Get started pages. */
export const SetupPanelContext = createContext<SetupPanel | undefined>(undefined);
